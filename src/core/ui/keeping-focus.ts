import { focusHeadingWithin } from './focus';

/** Draws new content. If the focused control is removed or disabled by that, the new heading gets the focus. */
export function keepingFocus(root: HTMLElement, draw: () => void): void {
  const hadFocus = root.contains(document.activeElement);
  draw();
  // Browsers leave the focus on a control that is being disabled, for a moment.
  if (hadFocus && document.activeElement!.matches('body, :disabled')) focusHeadingWithin(root);
}
