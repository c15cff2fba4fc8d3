/** What browsers show and hide by themselves is lower than any keyboard. */
const LOWEST_PX = 100;

/** iPhones lay the keyboard over the page. Frame and overlays then end above it, as they do where the browser makes room itself. */
export function makeRoomForKeyboard(): void {
  const visible = window.visualViewport;
  visible?.addEventListener('resize', () => {
    const root = document.documentElement;
    // Who has enlarged the page sees less of it, too.
    const covered = visible.scale > 1 ? 0 : Math.round(root.clientHeight - visible.height);
    const isOpen = covered > LOWEST_PX;
    root.style.setProperty('--keyboard', isOpen ? `${covered}px` : '0px');
    // To show the field, the browser has pushed the page up. Now there is no need.
    if (isOpen) scrollTo(0, 0);
  });
}
