// Ignores taps that were meant for what was under the finger before: the second tap of a double tap when the first one has changed
// the screen, and those of a finger that goes on tapping a slow button when the reply has closed its overlay.

const DOUBLE_TAP_MS = 300;
/** Longer than the pauses of a finger that goes on tapping. */
const PAUSE_MS = 1200;
const NEAR_PX = 24;

let last = { x: 0, y: 0, at: -Infinity };
let hasChanged = false;
/** What lay beneath an overlay that has closed by itself. What has appeared since can be tapped at once. */
let uncovered: Element | null = null;

/** Call it when the screen has changed, so that another control may be under the finger. */
export function noteChange(): void {
  hasChanged = true;
}

/** Call it when an overlay has closed. */
export function noteUncovered(beneath: Element | null): void {
  // Taps and the back key close overlays during their event; replies and timers come without one.
  if (!window.event) uncovered = beneath;
}

/** True for a tap that was meant for what was there before the change. */
function isLate({ clientX, clientY, timeStamp, target }: MouseEvent): boolean {
  const pause = uncovered?.contains(target as Node) ? PAUSE_MS : hasChanged ? DOUBLE_TAP_MS : 0;
  return timeStamp - last.at < pause && Math.hypot(clientX - last.x, clientY - last.y) < NEAR_PX;
}

export function installDoubleTap(): void {
  let isIgnored = false;
  // Some controls act on `pointerdown`.
  addEventListener('pointerdown', (event) => {
    isIgnored = isLate(event);
    if (isIgnored) event.stopPropagation();
  }, { capture: true });
  addEventListener('click', (event) => {
    // `detail` is 0 for clicks by keyboard, screen reader or script.
    if (event.detail === 0) return;
    isIgnored ||= isLate(event);
    last = { x: event.clientX, y: event.clientY, at: event.timeStamp };
    hasChanged = isIgnored;
    if (!isIgnored) {
      uncovered = null;
      return;
    }
    isIgnored = false;
    event.preventDefault();
    event.stopPropagation();
  }, { capture: true });
  // After typing, the next tap is meant.
  addEventListener('input', () => {
    hasChanged = false;
    uncovered = null;
  }, { capture: true });
}
