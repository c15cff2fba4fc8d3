import { newKey } from '../net';
import { typed } from './typed';

// A wish keeps its key until the service has answered, also when the page is killed meanwhile: told once more, it is
// carried out once.

const placeOf = (about: string) => `asked:${about}`;

function last(about: string): { key?: string; wish?: string } {
  const [, key, wish] = /^(\S+) ([^]+)$/.exec(typed.text(placeOf(about))) ?? [];
  return { key, wish };
}

export const unanswered = {
  /** What the service was asked for last. */
  wish: (about: string): string | undefined => last(about).wish,

  /** The key under which to ask for it now. */
  key(about: string, wish: string): string {
    const known = last(about);
    const key = known.wish === wish ? known.key! : newKey();
    typed.set(placeOf(about), `${key} ${wish}`);
    return key;
  },

  forget: (...about: string[]): void => typed.forget(...about.map(placeOf)),
};
