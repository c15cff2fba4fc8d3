import { odJoinSeg } from '../../core/speech/join-segments';

/**
 * The text of a field that is dictated into. On a slow line, the last words of one press of the key may come during the next
 * press: each press has its own place in the text.
 */
export class SpokenText {
  /** The typed text, then two for each press: its final words, and those that may still change. */
  private pieces: string[] = [];
  private shown = '';

  /** `partial` may still change. */
  get parts(): { base: string; partial: string } {
    return { base: joined(this.pieces.slice(0, -1)), partial: this.pieces.at(-1) ?? '' };
  }

  /** False if the user has edited the text. */
  isShown(written: string): boolean {
    return written === this.shown;
  }

  /** Begins a press of the key. The result takes its words, and returns the new text of the field unless the user has edited it. */
  begin(written: string): (final: string, partial: string, written: string, isLate: boolean) => string | undefined {
    if (!this.isShown(written)) this.pieces = [written.trim()];
    this.shown = written;
    const { pieces } = this;
    const own = pieces.push('', '') - 2;
    return (final, partial, now, isLate) => {
      // Late words don't undo the user's edits.
      if (pieces !== this.pieces || (isLate && !this.isShown(now))) return undefined;
      pieces.splice(own, 2, final, partial);
      return (this.shown = joined(pieces));
    };
  }
}

const joined = (pieces: string[]) => pieces.reduce((text, piece) => odJoinSeg(text, piece), '');
