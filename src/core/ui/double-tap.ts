// Ignores the second tap of a double tap if the first one has changed the screen under the finger.

const DOUBLE_TAP_MS = 300;
const NEAR_PX = 24;

let last = { x: 0, y: 0, at: -Infinity };
let hasChanged = false;

/** Call it when the screen has changed, so that another control may be under the finger. */
export function noteChange(): void {
  hasChanged = true;
}

/** True for a tap that began before the user can have seen the change. */
function isSecond({ clientX, clientY, timeStamp }: MouseEvent): boolean {
  return hasChanged && timeStamp - last.at < DOUBLE_TAP_MS && Math.hypot(clientX - last.x, clientY - last.y) < NEAR_PX;
}

export function installDoubleTap(): void {
  let isIgnored = false;
  // Some controls act on `pointerdown`.
  addEventListener('pointerdown', (event) => {
    isIgnored = isSecond(event);
    if (isIgnored) event.stopPropagation();
  }, { capture: true });
  addEventListener('click', (event) => {
    // `detail` is 0 for clicks by keyboard, screen reader or script.
    if (event.detail === 0) return;
    isIgnored ||= isSecond(event);
    last = { x: event.clientX, y: event.clientY, at: event.timeStamp };
    hasChanged = isIgnored;
    if (!isIgnored) return;
    isIgnored = false;
    event.preventDefault();
    event.stopPropagation();
  }, { capture: true });
  // After typing, the next tap is meant.
  addEventListener('input', () => (hasChanged = false), { capture: true });
}
