import { focusHeadingWithin } from './focus';

/** Draws other content. When what had the focus goes with the old one, the new heading gets it. */
export function keepingFocus(root: HTMLElement, draw: () => void): void {
  const hadFocus = root.contains(document.activeElement);
  draw();
  if (hadFocus && document.activeElement === document.body) focusHeadingWithin(root);
}
