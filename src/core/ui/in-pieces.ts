import { noChange } from 'lit-html';
import { AsyncDirective, directive } from 'lit-html/async-directive.js';
import { afterPaint } from '../after-paint';

class InPieces extends AsyncDirective {
  private parts: unknown[] = [];
  private drawn = 0;
  private isGoingOn = false;

  render(parts: unknown[], most: number): unknown[] {
    this.parts = parts;
    this.drawn = Math.max(this.drawn, most);
    void this.goOn(most);
    return parts.slice(0, this.drawn);
  }

  private async goOn(most: number): Promise<void> {
    if (this.isGoingOn) return;
    this.isGoingOn = true;
    for (await afterPaint(); this.drawn < this.parts.length && this.isConnected; await afterPaint()) {
      const before = this.drawn;
      this.drawn += most;
      this.setValue(this.parts.slice(0, this.drawn).map((part, place) => (place < before ? noChange : part)));
    }
    this.isGoingOn = false;
  }
}

/** Draws the first `most` parts of a long list at once, and the others while those are looked at: a slow phone takes seconds for thousands. */
export const inPieces = directive(InPieces);
