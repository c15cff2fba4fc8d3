import { withLoaderBar } from '../feedback/loader-bar';
import { here, type Place } from '../places/place';
import { toast } from './toast';

/**
 * Opens a part that is fetched when it is first needed. While it comes, the last tap counts; whoever has gone elsewhere
 * no longer wants it, also once they are back.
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
