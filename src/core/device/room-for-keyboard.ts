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
    // The phone's rounded edge is below the keyboard.
    root.style.setProperty('--od-safe-bottom', isOpen ? '0px' : '');
    if (!isOpen) return;
    // The browser has scrolled the page to show the field. Now the page fits, but the field may be below the end of a pane.
    scrollTo(0, 0);
    document.activeElement?.scrollIntoView({ block: 'nearest' });
  });
}
