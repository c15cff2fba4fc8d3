import { $ } from '../dom';
import { ignoreTaps } from './steady-taps';

/**
 * Draws a list. If that moves its entries on the screen, taps on it are ignored for a moment. `controls`: one in each entry, which
 * is drawn anew when another entry takes its place.
 */
export function keepingTapsSteady(view: HTMLElement, list: string, controls: string, draw: () => void): void {
  const shown = $(list, view);
  const top = (control: Element) => control.getBoundingClientRect().top;
  const before = [...(shown?.querySelectorAll(controls) ?? [])].map((control) => [control, top(control)] as const);
  draw();
  // When something above has grown, some browsers scroll along, by whole pixels: then nothing has moved.
  if (before.some(([control, place]) => Math.abs(top(control) - place) > 1)) ignoreTaps(shown!);
}
