import { translateText } from '../translate-text';
import type { Pair } from './subtitles';

interface Waiting {
  pair: Pair;
  from: string;
  to: string;
}

/** Sentences whose connection broke before the translation came. They are translated as text. */
export class Untranslated {
  private waiting: Waiting[] = [];
  private underWay = Promise.resolve();

  add(pair: Pair, { from, to }: { from: string; to: string }): void {
    this.waiting.push({ pair, from, to });
  }

  /** Failed sentences wait for the next call. Resolves when no request is running. */
  translate(done: (pair: Pair) => void, signal: AbortSignal): Promise<void> {
    return (this.underWay = this.underWay.then(async () => {
      const now = this.waiting;
      this.waiting = [];
      await Promise.all(now.map(async (one) => {
        const { pair, from, to } = one;
        try {
          pair.dst = await translateText(pair.src, from, to, { signal });
          done(pair);
        } catch {
          this.waiting.push(one);
        }
      }));
    }));
  }
}
