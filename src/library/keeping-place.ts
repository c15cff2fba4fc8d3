import { $, $$ } from '../core';

/** The first recording on the screen. Undefined at the top of the list, where new ones are to be seen, and if the list is covered. */
export function firstInSight(list: HTMLElement): HTMLElement | undefined {
  const blocks = $$('.kx-rl-rows', list);
  // Without rows, nothing may be measured: that would delay the first ones.
  if (blocks.length === 0 || list.scrollTop <= 0) return undefined;
  const { top } = list.getBoundingClientRect();
  const isInSight = (element: Element) => element.getBoundingClientRect().bottom > top;
  // By blocks, because measuring a row makes the browser lay out its whole block.
  const block = blocks.find(isInSight);
  return block && $$('.kx-rl-row', block).find(isInSight);
}

/** Notes where a row is on the screen. The returned function scrolls the list until the row is there again. */
export function placeOf(row: HTMLElement, list: HTMLElement): () => void {
  const before = row.getBoundingClientRect().top;
  return () => {
    // The row may be a new element by now. Behind search results, the same recording is hidden.
    const now = $(`.kx-rl-ov > :not([hidden]) [data-id="${CSS.escape(row.dataset.id!)}"]`, list);
    const shift = now ? now.getBoundingClientRect().top - before : 0;
    // Even an unchanged position would end a fling.
    if (shift) list.scrollTop += shift;
  };
}

/**
 * Draws changes of the list while the rows on the screen stay in place. WebKit doesn't ensure that at all, other browsers only
 * for rows that stay in their block.
 */
export function keepingPlace(list: HTMLElement, draw: () => void): void {
  const row = firstInSight(list);
  const restore = row && placeOf(row, list);
  draw();
  restore?.();
}
