import { noChange } from 'lit-html';
import { AsyncDirective, directive, type ChildPart, type PartInfo } from 'lit-html/async-directive.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { afterPaint } from '../moments/after-paint';

/** Lists that are still being drawn. */
const unfinished = new Set<InPieces>();

class InPieces extends AsyncDirective {
  private parts: unknown[] = [];
  private keys: unknown[] | undefined;
  private drawn = 0;
  private most = 0;

  constructor(private readonly part: PartInfo) {
    super(part);
  }

  isIn(view: Element): boolean {
    return view.contains((this.part as ChildPart).parentNode);
  }

  render(parts: unknown[], most: number, keys?: unknown[]): unknown {
    this.parts = parts;
    this.keys = keys;
    this.most = most;
    this.drawn = Math.max(this.drawn, most);
    if (!unfinished.has(this)) void this.drawRest();
    return this.content(0);
  }

  /** The parts to draw. Those before `first` are drawn already. */
  private content(first: number): unknown {
    const keyOf = (_: unknown, place: number) => (this.keys ? this.keys[place] : place);
    return repeat(this.parts.slice(0, this.drawn), keyOf, (part, place) => (place < first ? noChange : part));
  }

  /** Draws the next parts; false when all are drawn. */
  drawMore(): boolean {
    if (this.drawn >= this.parts.length || !this.isConnected) return false;
    const before = this.drawn;
    this.drawn += this.most;
    this.setValue(this.content(before));
    return true;
  }

  private async drawRest(): Promise<void> {
    unfinished.add(this);
    do await afterPaint();
    while (this.drawMore());
    unfinished.delete(this);
  }
}

/**
 * Draws the first `most` parts of a long list at once and the rest step by step, because a slow phone takes seconds for thousands.
 * Parts with text fields need `keys`: without them, a field loses the focus, and the keyboard closes, when an earlier part goes.
 */
export const inPieces = directive(InPieces);

/** Draws the lists of a view without pauses until `isThere`. Used to restore a scroll position. */
export function drawUntil(isThere: () => boolean, view: Element): void {
  for (const list of unfinished) while (list.isIn(view) && !isThere() && list.drawMore());
}
