const kept = new WeakSet<HTMLElement>();

/**
 * When the keyboard opens, the text of a scrolled chat moves up with it, so that the last lines stay in sight. When it closes,
 * the text moves back, but a newest question (`.exchange:last-child`) at the top stays there. Later calls for the same pane do
 * nothing.
 */
export function keepChatInPlace(pane: HTMLElement, applies = () => true): void {
  if (kept.has(pane)) return;
  kept.add(pane);
  let height = pane.clientHeight;
  new ResizeObserver(() => {
    const { clientHeight, scrollTop } = pane;
    // A hidden pane has no height, but keeps its position.
    if (clientHeight === 0) return;
    const newest = pane.querySelector('.exchange:last-child');
    if (newest && height > 0 && applies()) {
      const question = scrollTop + newest.getBoundingClientRect().top - pane.getBoundingClientRect().top;
      pane.scrollTop = Math.max(scrollTop + height - clientHeight, Math.min(scrollTop, question));
    }
    height = clientHeight;
  }).observe(pane);
}
