import { odCleanSeg, odJoinSeg } from '../../core/speech/join-segments';

/** A sentence with its translation. Both may still change. */
export interface Pair {
  src: string;
  dst: string;
}

/**
 * Pairs the source texts of one speaker with their translations. Both come as guesses and then as a final text, in no fixed
 * order, and a final text may come twice.
 */
export class Subtitles {
  /** Sentences with a translation, and sentences that lost their translation with the connection. */
  readonly pairs: Pair[] = [];
  /** Final source text that waits for its translation. */
  private source = '';
  private guess: Pair = { src: '', dst: '' };
  /** A pair whose translation was final before its source. */
  private early: Pair | undefined;
  private lastSource = '';
  private lastTranslation = '';

  /** The sentence that is being spoken or translated. */
  get live(): Pair {
    return { src: odJoinSeg(this.source, this.guess.src), dst: this.guess.dst };
  }

  /** The final source text that waits for its translation. */
  get settled(): Pair {
    return { src: this.source, dst: '' };
  }

  /** The text so far. */
  get text(): Pair {
    return joined([...this.pairs, this.live]);
  }

  /** The text to keep when no more will come. */
  get whole(): Pair {
    return whole([...this.pairs, this.live]);
  }

  takeSource(raw: string, final: boolean): void {
    const text = odCleanSeg(raw).trim();
    if (this.early) {
      if (text) this.early.src = text;
      if (final) this.early = undefined;
      return;
    }
    this.guess.src = final ? '' : text;
    if (!final || text === this.lastSource) return;
    this.source = odJoinSeg(this.source, text);
    this.lastSource = text;
  }

  /** Returns the pair that a final translation completes. */
  takeTranslation(raw: string, final: boolean): Pair | undefined {
    const text = odCleanSeg(raw).trim();
    this.guess.dst = final ? '' : text;
    if (!final || !text) return undefined;
    const isRepeated = text === this.lastTranslation && !this.source;
    if (isRepeated) return undefined;
    this.lastTranslation = text;
    this.lastSource = '';
    const pair = { src: this.source || this.guess.src, dst: text };
    if (!this.source && pair.src) {
      this.early = pair;
      this.guess.src = '';
    }
    this.source = '';
    this.pairs.push(pair);
    return pair;
  }

  /** After a lost connection: returns the source text that gets no translation any more. */
  takeUntranslated(): Pair | undefined {
    if (!this.source) return undefined;
    const pair = { src: this.source, dst: '' };
    this.source = '';
    this.guess.dst = '';
    this.pairs.push(pair);
    return pair;
  }
}

export function joined(pairs: Pair[]): Pair {
  return pairs.reduce((text, { src, dst }) => ({ src: odJoinSeg(text.src, src), dst: odJoinSeg(text.dst, dst) }), { src: '', dst: '' });
}

/** Without a translation until each sentence has one: half a translation may say the opposite. */
export function whole(pairs: Pair[]): Pair {
  const { src, dst } = joined(pairs);
  return { src, dst: pairs.every((pair) => pair.dst || !pair.src) ? dst : '' };
}
