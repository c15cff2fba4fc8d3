import { html, nothing, type TemplateResult } from 'lit-html';
import { AsyncDirective, directive, type ChildPart, type PartInfo } from 'lit-html/async-directive.js';
import { $, $$, afterPaint } from '../../core';
import { inBlocks } from '../../core/lists/in-blocks';
import './lazy-blocks.css';

// What was said is drawn in sheets of a few pieces. Hours of it take a phone seconds: what is on the screen stands at
// once, the rest follows while that is looked at, or when it is wanted. (`inPieces` draws a list from its beginning; here
// a reader may be led to any place, and finds it where it was.)

/** A paragraph, a bubble. */
interface Piece {
  /** Its first sentence's place among all of them. */
  from: number;
  likelyHeight: number;
  draw(): TemplateResult;
}

/** Each sheet costs the browser something in every frame, and each piece when it comes near. */
const PIECES_A_SHEET = 16;
/** As long as the page may let its user wait. */
const SLICE_MS = 25;

/** What is still to be drawn, by the elements of the sheets, in their order. */
const waiting = new Map<Element, Sheet>();

class Sheet extends AsyncDirective {
  private readonly element: Element;
  private pieces: Piece[] = [];

  constructor(part: PartInfo) {
    super(part);
    this.element = (part as ChildPart).parentNode as Element;
  }

  render(pieces: Piece[]): unknown {
    this.pieces = pieces;
    waiting.set(this.element, this);
    return nothing;
  }

  draw(): void {
    waiting.delete(this.element);
    this.setValue(this.pieces.map((piece) => piece.draw()));
  }

  protected override disconnected(): void {
    waiting.delete(this.element);
  }
}

const sheet = directive(Sheet);

/** The browser leaves a sheet alone until it comes near the screen; its likely height keeps the scrollbar still. */
export function lazyBlocks(pieces: Piece[]): TemplateResult[] {
  // Drawn anew, with another name, say, they are as high as before: the reader stays in place. Behind another screen they have no height.
  const heights = new Map($$('.turns').map((element) => [Number(element.dataset.from), element.getBoundingClientRect().height]));
  const sheets = inBlocks(pieces, PIECES_A_SHEET).map((own) => {
    const { from } = own[0]!;
    const height = heights.get(from) || own.reduce((sum, { likelyHeight }) => sum + likelyHeight, 0);
    return html`<div class="turns" data-from=${from} style="--likely: ${height}px">${sheet(own)}</div>`;
  });
  // Once they stand in the page, and before that is painted.
  queueMicrotask(drawInSight);
  // Where some are waiting, somebody is at them already.
  if (waiting.size === 0) void drawRest();
  return sheets;
}

function drawInSight(): void {
  const inSight = [...waiting].filter(([element]) => {
    const { top, bottom } = element.getBoundingClientRect();
    // They may turn out lower than was likely.
    return bottom > 0 && top < 2 * innerHeight;
  });
  for (const [, sheet] of inSight) sheet.draw();
}

async function drawRest(): Promise<void> {
  for (await afterPaint(); waiting.size > 0; await afterPaint()) {
    const end = performance.now() + SLICE_MS;
    const returnToPlace = holdPlace();
    // The reader may have gone on meanwhile.
    drawInSight();
    for (const next of waiting.values()) {
      next.draw();
      if (performance.now() > end) break;
    }
    returnToPlace();
  }
}

/** iPhones before iOS 18 give a sheet its real height as soon as it is drawn: one above the screen would push away what is read. */
function holdPlace(): () => void {
  const body = $('.kx-zdt-scr');
  const read = body && $$('.turns', body).find((element) => element.getBoundingClientRect().bottom > body.getBoundingClientRect().top);
  if (!read) return () => undefined;
  const before = read.getBoundingClientRect().top;
  return () => {
    const moved = read.getBoundingClientRect().top - before;
    if (moved) body.scrollTop += moved;
  };
}

let aroundWanted: HTMLElement[] = [];

/** A sentence to scroll to; null when it isn't among what is shown. */
export function drawSentence(index: number, body = $('.kx-zdt-scr')!): HTMLElement | null {
  const sheets = $$('.turns', body);
  const place = sheets.filter(({ dataset }) => Number(dataset.from) <= index).length - 1;
  for (const sheet of aroundWanted) sheet.style.contentVisibility = '';
  aroundWanted = sheets.slice(Math.max(0, place - 1), place + 2);
  for (const sheet of aroundWanted) {
    waiting.get(sheet)?.draw();
    // Their likely heights would give way to the real ones once they are on the screen, and move the sentence.
    sheet.style.contentVisibility = 'visible';
  }
  return $(`[data-i="${index}"]`, body);
}
