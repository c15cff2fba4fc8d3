import { joined, type Pair } from '../speech/subtitles';

/** One block of subtitles. */
export interface Card {
  /** The texts of a pair may still change. */
  pairs: Pair[];
  /** Seconds since the lecture began. */
  t0: number;
  changedAt: number;
}

const PAUSE_MS = 4500;
const SHORT = 72;
const LONGEST = 260;

const lengthOf = ({ src, dst }: Pair) => src.length + dst.length;

/** A recogniser ends a sentence at every short pause: short pieces are put together in one card. */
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
