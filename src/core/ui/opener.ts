import { toast } from './toast';

/** Opens a part that is fetched when it is first needed. */
export function opener(load: () => Promise<() => void>): () => void {
  return () => void load().then((open) => open(), () => toast('网络不稳，请稍后再试'));
}
