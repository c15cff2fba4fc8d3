import { withLoaderBar } from '../feedback/loader-bar';
import { here } from '../places/place';
import { latest } from '../service-data/latest';
import { openOverlays } from './overlay';
import { toast } from './toast';

/** The imports of all openers. `prefetch.ts` carries them out while the page is idle. */
export const openable: (() => Promise<unknown>)[] = [];

const taps = latest();

/**
 * Wraps a function that is imported on first use. Of all calls during an import, the last one counts; none does if the user has
 * navigated since, or if an overlay has opened or closed. So call it after closing one, and only for a tap.
 */
export function opener<Args extends unknown[]>(load: () => Promise<(...args: Args) => void>): (...args: Args) => void {
  openable.push(load);
  return (...args) => {
    const isLast = taps.begin();
    const [from, overlays] = [here(), openOverlays()];
    withLoaderBar('正在打开', load()).then(
      (open) => isLast() && from === here() && overlays === openOverlays() && open(...args),
      () => isLast() && toast('网络不稳，请稍后再试'),
    );
  };
}
