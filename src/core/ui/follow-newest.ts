/** Distance from the end within which the reader follows new text: about two lines. */
const NEAR_END = 48;

/**
 * Scrolls a growing pane to its end, unless the reader has scrolled up; back at the end, it scrolls again. Call the returned
 * function after each change of the text. `changed` gets whether the end is being followed.
 */
export function followNewest(pane: HTMLElement, changed: (following: boolean) => void = () => undefined): () => void {
  const nearEnd = () => pane.scrollHeight - pane.scrollTop - pane.clientHeight <= NEAR_END;
  // A pane that was scrolled before is left at its place.
  let following = pane.scrollTop === 0 || nearEnd();
  const set = (next: boolean) => {
    if (next === following) return;
    following = next;
    changed(next);
  };
  let touching = false;
  const read = () => ({ top: pane.scrollTop, size: `${pane.clientWidth} × ${pane.clientHeight}` });
  let last = read();
  const release = () => {
    touching = false;
    set(nearEnd());
  };
  pane.addEventListener('touchstart', ({ target }) => {
    touching = true;
    // The end of a touch goes to the touched element alone, which the next text may have removed.
    for (const end of ['touchend', 'touchcancel']) target!.addEventListener(end, release, { passive: true });
  }, { passive: true });
  pane.addEventListener('scroll', () => {
    const before = last;
    last = read();
    const isUp = last.top < before.top;
    // When the pane changes its size, as on a turned phone, the browser scrolls up by itself. Otherwise, only the user does.
    if (isUp && last.size !== before.size) return;
    if (nearEnd()) set(true);
    else if (isUp) set(false);
  }, { passive: true });
  const follow = () => {
    if (!following || touching) return;
    pane.scrollTop = pane.scrollHeight;
    last = read();
  };
  // The pane may also get smaller.
  new ResizeObserver(follow).observe(pane);
  return follow;
}

const followed = new WeakMap<HTMLElement, () => void>();

/** `followNewest` for a pane that is drawn with its text: call it after each drawing. */
export function keepAtNewest(pane: HTMLElement): void {
  if (!followed.has(pane)) followed.set(pane, followNewest(pane));
  followed.get(pane)!();
}
