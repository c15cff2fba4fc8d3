import { joined, type Pair } from '../speech/subtitles';

/** One block of subtitles. */
export interface Card {
  /** Each may still grow a little: a late source, a late translation. */
  pairs: Pair[];
  /** Seconds since the lecture began. */
  t0: number;
  changedAt: number;
}

const PAUSE_MS = 4500;
const SHORT = 72;
const LONGEST = 260;

const lengthOf = ({ src, dst }: Pair) => src.length + dst.length;

/** A recogniser takes every breath for the end of a sentence; what belongs together stays in one card. */
export function addToCards(cards: Card[], pair: Pair, t0: number, now: number): void {
  if (!pair.src && !pair.dst) return;
  const last = cards.at(-1);
  if (last && now - last.changedAt < PAUSE_MS) {
    const text = joined(last.pairs);
    const isOpen = lengthOf(text) < SHORT || !/[。！？.!?]$/.test(text.src || text.dst);
    if (isOpen && lengthOf(text) + lengthOf(pair) < LONGEST) {
      last.pairs.push(pair);
      last.changedAt = now;
      return;
    }
  }
  cards.push({ pairs: [pair], t0, changedAt: now });
}
