import { withLoaderBar } from '../feedback/loader-bar';
import { here, type Place } from '../places/place';
import { toast } from './toast';

/**
 * Wraps a function that is imported on first use. If it is called several times during the import, only the last call counts;
 * none does if the user has navigated since.
 */
export function opener<Args extends unknown[]>(load: () => Promise<(...args: Args) => void>): (...args: Args) => void {
  let wish: { args: Args; from: Place } | undefined;
  const taken = () => {
    const last = wish!;
    wish = undefined;
    return last;
  };
  return (...args) => {
    const isComing = wish !== undefined;
    wish = { args, from: here() };
    if (isComing) return;
    withLoaderBar('正在打开', load()).then(
      (open) => {
        const last = taken();
        if (last.from === here()) open(...last.args);
      },
      () => {
        taken();
        toast('网络不稳，请稍后再试');
      },
    );
  };
}
