import { odJoinSeg } from '../../core/speech/join-segments';

/**
 * What a field holds while it is dictated into. Over a slow line, the words of one hold of the key may still come while
 * the next one is under way: each keeps its place.
 */
export class SpokenText {
  private pieces: string[] = [];
  private shown = '';

  /** A new hold. The result takes what was said in it, and gives the field's new text unless the user has taken over. */
  begin(written: string): (said: string, written: string, isLate: boolean) => string | undefined {
    if (written !== this.shown) this.pieces = [written.trim()];
    this.shown = written;
    const { pieces } = this;
    const own = pieces.push('') - 1;
    return (said, now, isLate) => {
      // Late words don't undo what the user has changed since.
      if (pieces !== this.pieces || (isLate && now !== this.shown)) return undefined;
      pieces[own] = said;
      return (this.shown = pieces.reduce((text, piece) => odJoinSeg(text, piece), ''));
    };
  }
}
