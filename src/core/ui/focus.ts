import { $, $$ } from '../dom';

export const isVisible = (element: Element) => element.getClientRects().length > 0;

/** Focuses the screen's title or the first heading in `root`; without one, `root` itself. */
export function focusHeading(root: HTMLElement): HTMLElement {
  return focusFirst([$('.phone-topbar .title'), ...$$('h1, h2', root)], root);
}

/** Focuses the first heading in `root`, for changes within a screen; without one, the screen's title. */
export function focusHeadingWithin(root: HTMLElement): HTMLElement {
  return focusFirst([...$$('h1, h2', root), $('.phone-topbar .title')], root);
}

function focusFirst(headings: (HTMLElement | null)[], root: HTMLElement): HTMLElement {
  const heading = headings.find((found) => found && isVisible(found) && !found.closest('[inert], [aria-hidden="true"]')) ?? root;
  heading.tabIndex = -1;
  heading.focus({ preventScroll: true });
  return heading;
}
