/*
 * Looks for marked overlays that are visible, and closes the first in rank that has its own close
 * function or a close button.
 */
import { $, $$ } from '../dom';

interface ClosableOverlay extends HTMLElement {
  __kxClose?: () => void;
}

/** Closes the topmost overlay; false when there is none. */
export function closeTopOverlay(): boolean {
  // Reversed, later elements come first; the stable sort below keeps that order among equally
  // inert ones.
  const onScreen = $$<ClosableOverlay>('[data-kx-overlay]:not([data-kx-overlay="closing"])').reverse().filter((overlay) => {
    const { width, height } = overlay.getBoundingClientRect();
    return width > 0 && height > 0 && getComputedStyle(overlay).visibility !== 'hidden';
  });
  // Covered overlays come last.
  onScreen.sort((one, other) => Number(one.inert) - Number(other.inert));
  for (const overlay of onScreen) {
    const control = $('[data-act="close"]', overlay);
    if (overlay.__kxClose) overlay.__kxClose();
    else if (control) control.click();
    else continue;
    return true;
  }
  return false;
}
