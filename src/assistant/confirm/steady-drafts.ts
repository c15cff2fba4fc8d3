import { toast } from '../../core';
import { steadyTaps } from '../../core/ui/steady-taps';

/** Least time in which a user can read a draft. */
const READ_MS = 1500;
/** Largest distance between two taps of a finger that goes on tapping. */
const NEAR_PX = 24;

/**
 * `steadyTaps` for the drafts on a screen. Who goes on tapping "send" on a slow connection would also send the next draft,
 * which takes the place of the sent one: there, taps count once the finger has rested for as long as reading takes.
 */
export function steadyDrafts(screen: HTMLElement, signal: AbortSignal): (list: HTMLElement, drafts: string) => void {
  const keepSteady = steadyTaps();
  let last: MouseEvent | undefined;
  let restsSince = 0;
  screen.addEventListener('click', (event) => {
    // Clicks by keyboard, screen reader or script have no position.
    if (event.detail === 0) return;
    const isNear = last && Math.hypot(event.clientX - last.clientX, event.clientY - last.clientY) < NEAR_PX;
    last = event;
    if (!isNear || performance.now() - restsSince > READ_MS) return;
    restsSince = performance.now();
    event.preventDefault();
    event.stopPropagation();
    if ((event.target as Element).closest('article')) toast('请看过后再确认');
  }, { capture: true, signal });
  // The finger was on the keyboard.
  screen.addEventListener('input', () => (last = undefined), { capture: true, signal });
  return (list, drafts) => {
    if (keepSteady(list, drafts)) restsSince = performance.now();
  };
}
