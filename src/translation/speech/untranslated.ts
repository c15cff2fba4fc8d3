import { translateText } from '../translate-text';
import type { Pair } from './subtitles';

interface Understood {
  pair: Pair;
  from: string;
  to: string;
}

/** Understood before a connection broke, which took the translation along. It isn't heard again; its text is enough. */
export class Untranslated {
  private waiting: Understood[] = [];
  private underWay = Promise.resolve();

  add(pair: Pair, { from, to }: { from: string; to: string }): void {
    this.waiting.push({ pair, from, to });
  }

  /** Until then the source stands alone. One that fails has its turn the next time. Resolves when nothing is under way any more. */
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
