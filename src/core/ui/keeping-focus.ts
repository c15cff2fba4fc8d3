import { focusHeadingWithin } from './focus';

/** Draws other content. When what had the focus goes with the old one, or rests from now on, the new heading gets it. */
export function keepingFocus(root: HTMLElement, draw: () => void): void {
  const hadFocus = root.contains(document.activeElement);
  draw();
  // Browsers take the focus from a disabled control only later.
  if (hadFocus && document.activeElement!.matches('body, :disabled')) focusHeadingWithin(root);
}
