import { $, $$ } from '../dom';

interface ClosableOverlay extends HTMLElement {
  __kxClose?: () => void;
}

/** False when there was none. */
export function closeTopOverlay(): boolean {
  const onScreen = $$<ClosableOverlay>('[data-kx-overlay]:not([data-kx-overlay="closing"])').reverse().filter((overlay) => {
    const { width, height } = overlay.getBoundingClientRect();
    return width > 0 && height > 0 && getComputedStyle(overlay).visibility !== 'hidden';
  });
  // One that can't be closed is passed over for what it covers.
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
