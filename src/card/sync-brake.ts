import type { PenEntry } from '../shell';

// New recordings are fetched without a tap. A file that never gets through must not be asked for without end: that
// empties the card's battery. What the user asks for is never held back.

/** The automatic transfers of one connection. */
export interface Brake {
  at: number;
  total: number;
  /** What was waiting at the last one, and how often that was tried. */
  waiting: string[];
  tries: number;
}

export const GAP_MS = 30_000;
export const MOST = 8;
export const MOST_FOR_THE_SAME = 3;

export const newBrake = (): Brake => ({ at: 0, total: 0, waiting: [], tries: 0 });

/** Nothing more is fetched by itself during this connection, unless some of it gets through. */
export function isSpent({ total, waiting, tries }: Brake, entries: PenEntry[]): boolean {
  // Only fewer files are progress: others that come and go would otherwise pass every time.
  return total >= MOST || (tries >= MOST_FOR_THE_SAME && entries.length >= waiting.length);
}

/** The phone's clock may have been set back since. */
export const mayFetch = (brake: Brake, entries: PenEntry[], now: number) => Math.abs(now - brake.at) >= GAP_MS && !isSpent(brake, entries);

export function noteFetch({ total, waiting, tries }: Brake, entries: PenEntry[], now: number): Brake {
  const names = entries.map(({ name }) => name).sort();
  return { at: now, total: total + 1, waiting: names, tries: names.join('|') === waiting.join('|') ? tries + 1 : 1 };
}
