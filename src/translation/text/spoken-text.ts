import { odJoinSeg } from '../../core/speech/join-segments';

/**
 * The text of a field that is dictated into. On a slow line, the last words of one press of the key may come during the next
 * press: each press has its own place in the text.
 */
export class SpokenText {
  private pieces: string[] = [];
  private shown = '';

  /** False if the user has edited the text. */
  isShown(written: string): boolean {
    return written === this.shown;
  }

  /** Begins a press of the key. The result takes its words, and returns the new text of the field unless the user has edited it. */
  begin(written: string): (said: string, written: string, isLate: boolean) => string | undefined {
    if (!this.isShown(written)) this.pieces = [written.trim()];
    this.shown = written;
    const { pieces } = this;
    const own = pieces.push('') - 1;
    return (said, now, isLate) => {
      // Late words don't undo the user's edits.
      if (pieces !== this.pieces || (isLate && !this.isShown(now))) return undefined;
      pieces[own] = said;
      return (this.shown = pieces.reduce((text, piece) => odJoinSeg(text, piece), ''));
    };
  }
}
