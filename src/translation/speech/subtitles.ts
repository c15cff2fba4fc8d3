import { odCleanSeg, odJoinSeg } from '../../core/speech/join-segments';

/** A piece of speech with its translation. Either side may still grow. */
export interface Pair {
  src: string;
  dst: string;
}

/**
 * Puts together what the service says of one speaker. Source and translation come on their own: each as guesses, then
 * as a final text, which the service may send twice, and in no fixed order.
 */
export class Subtitles {
  /** What has its translation, and what will never have one from this connection. */
  readonly pairs: Pair[] = [];
  /** Final source text that waits for its translation. */
  private source = '';
  private guess: Pair = { src: '', dst: '' };
  /** Translated before its source was final. */
  private early: Pair | undefined;
  private lastSource = '';
  private lastTranslation = '';

  /** What is still being spoken or translated. */
  get live(): Pair {
    return { src: odJoinSeg(this.source, this.guess.src), dst: this.guess.dst };
  }

  /** The part of it that is final, and waits for its translation. */
  get settled(): Pair {
    return { src: this.source, dst: '' };
  }

  /** Everything so far, as it would be read now. */
  get text(): Pair {
    return joined([...this.pairs, this.live]);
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

  /** Gives the pair that a final translation closes. */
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

  /** The connection is gone: gives the final source text whose translation went with it. */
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
  return { src: pairs.reduce((text, { src }) => odJoinSeg(text, src), ''), dst: pairs.reduce((text, { dst }) => odJoinSeg(text, dst), '') };
}
