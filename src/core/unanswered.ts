import { newKey } from '../net';
import { typed } from './typed';

// A wish keeps its key until the service has answered, also when the page is killed meanwhile: told once more, it is
// carried out once.

const placeOf = (about: string) => `asked:${about}`;

/** The service may be at it for so long after it was told. */
const MOST_WORK_MS = 60_000;

function last(about: string): { key?: string; toldAt: number; wish?: string } {
  const [, key, toldAt, wish] = /^(\S+) (\d+) ([^]+)$/.exec(typed.text(placeOf(about))) ?? [];
  return { key, toldAt: Number(toldAt), wish };
}

export const unanswered = {
  /** What the service was asked for last. */
  wish: (about: string): string | undefined => last(about).wish,

  /** The service may still be carrying out another wish about the same. */
  isAtAnother(about: string, wish: string): boolean {
    const known = last(about);
    return known.wish !== undefined && known.wish !== wish && Math.abs(Date.now() - known.toldAt) < MOST_WORK_MS;
  },

  /** The key under which to ask for it now. */
  key(about: string, wish: string): string {
    const known = last(about);
    const key = known.wish === wish ? known.key! : newKey();
    typed.set(placeOf(about), `${key} ${Date.now()} ${wish}`);
    return key;
  },

  forget: (...about: string[]): void => typed.forget(...about.map(placeOf)),
};
