import { nothing, render } from 'lit-html';
import { $, $$ } from '../dom';
import type { Visit } from '../places/views';
import { drawUntil } from './in-pieces';

/** Where somebody reads. Drawn anew, the rows above have only likely heights there: the row at the top of the screen marks the place. */
interface Place {
  block: number;
  row: number;
  /** How far below the top it stands. */
  top: number;
}

const scroller = () => $('.phone-screen-content')!;
const blocksIn = (view: HTMLElement) => $$('.row-block', view);
const topOf = (element: Element) => element.getBoundingClientRect().top - scroller().getBoundingClientRect().top;

function placeIn(view: HTMLElement): Place | undefined {
  if (scroller().scrollTop === 0) return undefined;
  const edge = scroller().getBoundingClientRect().top;
  const isInSight = (element: Element) => element.getBoundingClientRect().bottom > edge;
  const blocks = blocksIn(view);
  const block = blocks.findIndex(isInSight);
  const rows = [...(blocks[block]?.children ?? [])];
  const row = rows.findIndex(isInSight);
  return rows[row] && { block, row, top: topOf(rows[row]) };
}

function returnTo({ block, row, top }: Place, view: HTMLElement): void {
  const twoScreens = 2 * scroller().clientHeight;
  const read = () => blocksIn(view)[block]?.children[row];
  // Only what has enough below it can be scrolled to the top.
  drawUntil(() => read() !== undefined && topOf(blocksIn(view).at(-1)!) - topOf(read()!) > twoScreens, view);
  const found = read();
  if (!found) return;
  const likely = topOf(found);
  // Likely heights would give way to the real ones once they are on the screen, and move the row.
  const near = blocksIn(view).filter((other) => Math.abs(topOf(other) - likely) < twoScreens);
  for (const { style } of near) style.contentVisibility = 'visible';
  scroller().scrollTop += topOf(found) - top;
}

const left = new WeakMap<HTMLElement, Place | undefined>();

/**
 * Thousands of rows make every change of screen slower, also behind the others: they go when their view is left. Call
 * what this gives once they are drawn: whoever comes back finds the row that they read.
 */
export function longList({ view, signal, returning }: Visit): () => void {
  let place = returning ? left.get(view) : undefined;
  signal.addEventListener('abort', () => {
    left.set(view, placeIn(view));
    render(nothing, view);
  });
  return () => {
    if (place) returnTo(place, view);
    place = undefined;
  };
}
