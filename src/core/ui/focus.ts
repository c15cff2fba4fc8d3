import { $, $$ } from '../dom';

export const isVisible = (element: Element) => element.getClientRects().length > 0;

/** Keys and screen readers go on from the heading of what is shown, or from the whole where there is none. */
export function focusHeading(root: HTMLElement): HTMLElement {
  return focusFirst([$('.phone-topbar .title'), ...$$('h1, h2', root)], root);
}

/** The same where only a part has changed: the title of the screen would tell nothing of it. */
export function focusHeadingWithin(root: HTMLElement): HTMLElement {
  return focusFirst([...$$('h1, h2', root), $('.phone-topbar .title')], root);
}

function focusFirst(headings: (HTMLElement | null)[], root: HTMLElement): HTMLElement {
  const heading = headings.find((found) => found && isVisible(found) && !found.closest('[inert], [aria-hidden="true"]')) ?? root;
  heading.tabIndex = -1;
  heading.focus({ preventScroll: true });
  return heading;
}
