/** Lowest height of a keyboard. Browser toolbars that come and go are lower. */
const LOWEST_PX = 100;

/** iPhones draw the keyboard over the page. `--keyboard` ends the frame and the overlays above it. */
export function makeRoomForKeyboard(): void {
  const visible = window.visualViewport;
  visible?.addEventListener('resize', () => {
    const root = document.documentElement;
    // On a zoomed page, the visible part is smaller without a keyboard.
    const covered = visible.scale > 1 ? 0 : Math.round(root.clientHeight - visible.height);
    const isOpen = covered > LOWEST_PX;
    root.style.setProperty('--keyboard', isOpen ? `${covered}px` : '0px');
    // The browser has scrolled the page to show the field, which now fits.
    if (isOpen) scrollTo(0, 0);
  });
}
