import { html, nothing, type TemplateResult } from 'lit-html';
import { AsyncDirective, directive, type ChildPart, type PartInfo } from 'lit-html/async-directive.js';
import { $, $$, afterPaint } from '../../core';
import { inBlocks } from '../../core/lists/in-blocks';
import './lazy-blocks.css';

// Draws a long transcript in blocks of a few turns. Drawing hours of speech takes a phone seconds, so visible blocks are
// drawn at once, and the others in pauses or when they are needed. (`inPieces` draws a list from its beginning; here the
// reader may start anywhere.)

/** A turn or a chat bubble. */
interface Piece {
  /** The index of its first sentence in the transcript. */
  from: number;
  likelyHeight: number;
  draw(): TemplateResult;
}

/** Each block costs the browser time in every frame, and each piece when it comes near the screen. */
const PIECES_PER_BLOCK = 16;
/** The longest time for which drawing may block the page. */
const SLICE_MS = 25;

/** The undrawn blocks by their elements, in document order. */
const waiting = new Map<Element, Block>();

class Block extends AsyncDirective {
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

const block = directive(Block);

/** The browser doesn't lay out a block until it comes near the screen. An estimated height keeps the scrollbar steady. */
export function lazyBlocks(pieces: Piece[]): TemplateResult[] {
  // In a redraw, blocks keep their previous heights, so that the reader stays in place. Behind another screen these are 0.
  const heights = new Map($$('.turns').map((element) => [Number(element.dataset.from), element.getBoundingClientRect().height]));
  const blocks = inBlocks(pieces, PIECES_PER_BLOCK).map((own) => {
    const { from } = own[0]!;
    const height = heights.get(from) || own.reduce((sum, { likelyHeight }) => sum + likelyHeight, 0);
    return html`<div class="turns" data-from=${from} style="--likely: ${height}px">${block(own)}</div>`;
  });
  // Runs after the blocks have been inserted, and before the next paint.
  queueMicrotask(drawInSight);
  // If blocks were waiting already, `drawRest` is running.
  if (waiting.size === 0) void drawRest();
  return blocks;
}

function drawInSight(): void {
  const inSight = [...waiting].filter(([element]) => {
    const { top, bottom } = element.getBoundingClientRect();
    // The real heights may be smaller than estimated, so a second screen is drawn too.
    return bottom > 0 && top < 2 * innerHeight;
  });
  for (const [, block] of inSight) block.draw();
}

async function drawRest(): Promise<void> {
  for (await afterPaint(); waiting.size > 0; await afterPaint()) {
    const end = performance.now() + SLICE_MS;
    const restorePosition = holdPosition();
    // The reader may have scrolled on.
    drawInSight();
    for (const next of waiting.values()) {
      next.draw();
      if (performance.now() > end) break;
    }
    restorePosition();
  }
}

/** iPhones before iOS 18 give a drawn block its real height at once, even off screen, which would shift the text on screen. */
function holdPosition(): () => void {
  const body = $('.kx-zdt-scr');
  const read = body && $$('.turns', body).find((element) => element.getBoundingClientRect().bottom > body.getBoundingClientRect().top);
  if (!read) return () => undefined;
  const before = read.getBoundingClientRect().top;
  return () => {
    const moved = read.getBoundingClientRect().top - before;
    if (moved) body.scrollTop += moved;
  };
}

let aroundTarget: HTMLElement[] = [];

/** Draws a sentence, to scroll to it. Null if it isn't in the transcript shown. */
export function drawSentence(index: number, body = $('.kx-zdt-scr')!): HTMLElement | null {
  const blocks = $$('.turns', body);
  const place = blocks.filter(({ dataset }) => Number(dataset.from) <= index).length - 1;
  for (const block of aroundTarget) block.style.contentVisibility = '';
  aroundTarget = blocks.slice(Math.max(0, place - 1), place + 2);
  for (const block of aroundTarget) {
    waiting.get(block)?.draw();
    // Switching from estimated to real heights on screen would move the sentence.
    block.style.contentVisibility = 'visible';
  }
  return $(`[data-i="${index}"]`, body);
}
