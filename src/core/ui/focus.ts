import { $, $$ } from '../dom';

export const isVisible = (element: Element) => element.getClientRects().length > 0;

/** Keys and screen readers go on from the heading of what is shown, or from the whole where there is none. */
export function focusHeading(root: HTMLElement): HTMLElement {
  const heading = [$('.phone-topbar .title'), ...$$('h1, h2', root)].find((found) => found && isVisible(found) && !found.closest('[inert]')) ?? root;
  heading.tabIndex = -1;
  heading.focus({ preventScroll: true });
  return heading;
}
