import { withLoaderBar } from '../feedback/loader-bar';
import { toast } from './toast';

/** Opens a part that is fetched when it is first needed. A second tap while it comes belongs to the first. */
export function opener<Args extends unknown[]>(load: () => Promise<(...args: Args) => void>): (...args: Args) => void {
  let isComing = false;
  return (...args) => {
    if (isComing) return;
    isComing = true;
    withLoaderBar('正在打开', load())
      .finally(() => (isComing = false))
      .then((open) => open(...args), () => toast('网络不稳，请稍后再试'));
  };
}
