/** Focuses the overlay if its focused control was removed or disabled. */
export function regainFocus(overlay: HTMLElement): void {
  if (document.activeElement === document.body) overlay.focus({ preventScroll: true });
}
