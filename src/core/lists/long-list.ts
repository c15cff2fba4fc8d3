import { nothing, render } from 'lit-html';
import { $, $$ } from '../dom';
import type { Visit } from '../places/views';
import { drawUntil } from './in-pieces';

/** A reading position: the row at the top of the screen. Pixels wouldn't do, because undrawn rows above have estimated heights. */
interface Place {
  block: number;
  row: number;
  /** Distance from the top of the screen. */
  top: number;
  /** Mean height of a row, for each block above. In WebKit, a wrong estimate moves the rows when the user scrolls up to its block. */
  above: number[];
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
  const above = blocks.slice(0, block).map((other) => other.getBoundingClientRect().height / other.childElementCount);
  return rows[row] && { block, row, top: topOf(rows[row]), above };
}

function returnTo({ block, row, top, above }: Place, view: HTMLElement): void {
  const twoScreens = 2 * scroller().clientHeight;
  const read = () => blocksIn(view)[block]?.children[row];
  // Two screens must follow the row, or it can't be scrolled to its place.
  drawUntil(() => read() !== undefined && topOf(blocksIn(view).at(-1)!) - topOf(read()!) > twoScreens, view);
  const found = read();
  if (!found) return;
  const blocks = blocksIn(view);
  // The list may have changed: the blocks there now may have fewer rows or more.
  above.forEach((height, index) => {
    const { style, childElementCount } = blocks[index]!;
    style.containIntrinsicHeight = `auto ${height * childElementCount}px`;
  });
  const likely = topOf(found);
  // Blocks near the row get their real heights now; estimated ones would change later and move the row.
  const near = blocks.filter((other) => Math.abs(topOf(other) - likely) < twoScreens);
  for (const { style } of near) style.contentVisibility = 'visible';
  scroller().scrollTop += topOf(found) - top;
}

const left = new WeakMap<HTMLElement, Place | undefined>();

/**
 * Removes the rows of a long list when its view is left, because hidden rows slow down every change of screen. Call the
 * returned function after drawing: it restores the reading position of a returning user.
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
