// Ignores taps that were meant for what was under the finger before: the second tap of a double tap when the first one has changed
// the screen, and those of a finger that goes on tapping a slow button when the reply has closed its overlay.

const DOUBLE_TAP_MS = 300;
/** Longer than the pauses of a finger that goes on tapping. */
const PAUSE_MS = 1200;
const NEAR_PX = 24;

let last = { x: 0, y: 0, at: -Infinity };
let hasChanged = false;
/** The last tap has repeated the one before, though nothing had changed: the user is impatient. */
let isRepeated = false;
/** What lay beneath an overlay that an impatient user has seen closing. What has appeared since can be tapped at once. */
let uncovered: Element | null = null;

/** Call it when the screen has changed, so that another control may be under the finger. */
export function noteChange(): void {
  hasChanged = true;
}

/** Call it when an overlay has closed. */
export function noteUncovered(beneath: Element | null): void {
  // After a single tap, the next one is meant for what is there now: a key that is held to talk, or the next entry of a list.
  if (isRepeated) uncovered = beneath;
}

/** True for a tap at the place of the last one, less than `ms` later. */
function follows({ clientX, clientY, timeStamp }: MouseEvent, ms: number): boolean {
  return timeStamp - last.at < ms && Math.hypot(clientX - last.x, clientY - last.y) < NEAR_PX;
}

/** True for a tap that was meant for what was there before the change. */
function isLate(event: MouseEvent): boolean {
  return follows(event, uncovered?.contains(event.target as Node) ? PAUSE_MS : hasChanged ? DOUBLE_TAP_MS : 0);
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
    isRepeated = !hasChanged && follows(event, PAUSE_MS);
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
