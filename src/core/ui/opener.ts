import { withLoaderBar } from '../feedback/loader-bar';
import { here } from '../places/place';
import { latest } from '../service-data/latest';
import { toast } from './toast';

/** The imports of all openers. `prefetch.ts` carries them out while the page is idle. */
export const openable: (() => Promise<unknown>)[] = [];

/**
 * Wraps a function that is imported on first use. If it is called several times during the import, only the last call counts;
 * none does if the user has navigated since.
 */
export function opener<Args extends unknown[]>(load: () => Promise<(...args: Args) => void>): (...args: Args) => void {
  openable.push(load);
  const calls = latest();
  return (...args) => {
    const isLast = calls.begin();
    const from = here();
    withLoaderBar('正在打开', load()).then(
      (open) => isLast() && from === here() && open(...args),
      () => isLast() && toast('网络不稳，请稍后再试'),
    );
  };
}
