/** How far from the end a reader still counts as being there: about two lines. */
const NEAR_END = 48;

/**
 * Keeps the newest text of a growing pane in sight, unless the reader has scrolled up; back at the end, it follows
 * again. Call what it returns after each change of the text. `changed` hears whether the end is being followed.
 */
export function followNewest(pane: HTMLElement, changed: (following: boolean) => void = () => undefined): () => void {
  let following = true;
  const set = (next: boolean) => {
    if (next === following) return;
    following = next;
    changed(next);
  };
  let touching = false;
  let last = 0;
  const nearEnd = () => pane.scrollHeight - pane.scrollTop - pane.clientHeight <= NEAR_END;
  pane.addEventListener('touchstart', () => (touching = true), { passive: true });
  for (const end of ['touchend', 'touchcancel']) {
    pane.addEventListener(end, () => {
      touching = false;
      set(nearEnd());
    }, { passive: true });
  }
  pane.addEventListener('scroll', () => {
    // Only a reader scrolls up; following always goes down.
    if (nearEnd()) set(true);
    else if (pane.scrollTop < last) set(false);
    last = pane.scrollTop;
  }, { passive: true });
  const follow = () => {
    if (following && !touching) pane.scrollTop = pane.scrollHeight;
  };
  // Something that appears beside it takes room from its end.
  new ResizeObserver(follow).observe(pane);
  return follow;
}
