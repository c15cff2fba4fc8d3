import { withLoaderBar } from '../feedback/loader-bar';
import { latest } from '../service-data/latest';
import { noteScreen } from './overlay';
import { toast } from './toast';

/** The imports of all openers. `prefetch.ts` carries them out while the page is idle. */
export const openable: (() => Promise<unknown>)[] = [];

const taps = latest();

/**
 * Wraps a function that is imported on first use, for taps. Of all taps during an import, the last one counts; none does if the screen
 * has changed since. So close an overlay before the call, not after it.
 */
export function opener<Args extends unknown[]>(load: () => Promise<(...args: Args) => void>): (...args: Args) => void {
  openable.push(load);
  return (...args) => {
    const isLast = taps.begin();
    const isSameScreen = noteScreen();
    withLoaderBar('正在打开', load()).then(
      (open) => isLast() && isSameScreen() && open(...args),
      () => isLast() && toast('网络不稳，请稍后再试'),
    );
  };
}
