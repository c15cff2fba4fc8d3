/** A control that was pressed goes out of use or away with its work: keys and screen readers go on from the overlay. */
export function regainFocus(overlay: HTMLElement): void {
  if (document.activeElement === document.body) overlay.focus({ preventScroll: true });
}
