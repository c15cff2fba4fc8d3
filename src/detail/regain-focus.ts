import type { Sheet } from '../core';

/** A control that was pressed goes out of use or away with its work: keys and screen readers go on from the sheet. */
export function regainFocus({ element }: Sheet): void {
  if (document.activeElement === document.body) element.focus({ preventScroll: true });
}
