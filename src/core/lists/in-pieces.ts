import { noChange } from 'lit-html';
import { AsyncDirective, directive, type ChildPart, type PartInfo } from 'lit-html/async-directive.js';
import { afterPaint } from '../moments/after-paint';

/** The lists that aren't drawn to their end. */
const unfinished = new Set<InPieces>();

class InPieces extends AsyncDirective {
  private parts: unknown[] = [];
  private drawn = 0;
  private most = 0;

  constructor(private readonly part: PartInfo) {
    super(part);
  }

  isIn(view: Element): boolean {
    return view.contains((this.part as ChildPart).parentNode);
  }

  render(parts: unknown[], most: number): unknown[] {
    this.parts = parts;
    this.most = most;
    this.drawn = Math.max(this.drawn, most);
    if (!unfinished.has(this)) void this.drawRest();
    return parts.slice(0, this.drawn);
  }

  /** False once all of it stands there. */
  drawMore(): boolean {
    if (this.drawn >= this.parts.length || !this.isConnected) return false;
    const before = this.drawn;
    this.drawn += this.most;
    this.setValue(this.parts.slice(0, this.drawn).map((part, place) => (place < before ? noChange : part)));
    return true;
  }

  private async drawRest(): Promise<void> {
    unfinished.add(this);
    do await afterPaint();
    while (this.drawMore());
    unfinished.delete(this);
  }
}

/** Draws the first `most` parts of a long list at once, and the others while those are looked at: a slow phone takes seconds for thousands. */
export const inPieces = directive(InPieces);

/** Draws the lists of a view on at once until something `isThere`, for whoever comes back to it. */
export function drawUntil(isThere: () => boolean, view: Element): void {
  for (const list of unfinished) while (list.isIn(view) && !isThere() && list.drawMore());
}
