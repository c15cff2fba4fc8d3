import type { PenEntry } from '../shell';

// Limits the automatic transfers of one connection: repeated tries for a file that always fails would empty the card's
// battery. Transfers started by the user aren't limited.

/** The automatic transfers of the present connection. */
export interface Brake {
  at: number;
  total: number;
  /** The files that were waiting at the last transfer, and the number of tries with the same ones. */
  waiting: string[];
  tries: number;
}

export const MIN_GAP_MS = 30_000;
export const MAX_FETCHES = 8;
export const MAX_SAME_FETCHES = 3;

export const newBrake = (): Brake => ({ at: 0, total: 0, waiting: [], tries: 0 });

/** The limit is reached: no more automatic transfers during this connection, unless one of the files succeeds. */
export function isSpent({ total, waiting, tries }: Brake, entries: PenEntry[]): boolean {
  // Fewer waiting files mean progress. Other files alone don't, or changing ones would never reach the limit.
  return total >= MAX_FETCHES || (tries >= MAX_SAME_FETCHES && entries.length >= waiting.length);
}

/** The time since the last transfer may be negative, when the phone's clock was set back. */
export const mayFetch = (brake: Brake, entries: PenEntry[], now: number) =>
  Math.abs(now - brake.at) >= MIN_GAP_MS && !isSpent(brake, entries);

export function noteFetch({ total, waiting, tries }: Brake, entries: PenEntry[], now: number): Brake {
  const names = entries.map(({ name }) => name).sort();
  return { at: now, total: total + 1, waiting: names, tries: names.join('|') === waiting.join('|') ? tries + 1 : 1 };
}
