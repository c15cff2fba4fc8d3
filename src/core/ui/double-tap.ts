// The second tap of a double tap means what was there before the first one: what has come in its place ignores it.

const DOUBLE_TAP_MS = 300;
const NEAR_PX = 24;

let last = { x: 0, y: 0, at: -Infinity };
let hasChanged = false;

/** Something else may lie under the finger now. */
export function noteChange(): void {
  hasChanged = true;
}

/** True for a tap that was begun before anybody can have seen the change. */
function isSecond({ clientX, clientY, timeStamp }: MouseEvent): boolean {
  return hasChanged && timeStamp - last.at < DOUBLE_TAP_MS && Math.hypot(clientX - last.x, clientY - last.y) < NEAR_PX;
}

export function installDoubleTap(): void {
  let isIgnored = false;
  // Some controls answer the press itself.
  addEventListener('pointerdown', (event) => {
    isIgnored = isSecond(event);
    if (isIgnored) event.stopPropagation();
  }, { capture: true });
  addEventListener('click', (event) => {
    // Keys, screen readers and controls that press another one don't tap twice by haste.
    if (event.detail === 0) return;
    isIgnored ||= isSecond(event);
    last = { x: event.clientX, y: event.clientY, at: event.timeStamp };
    hasChanged = isIgnored;
    if (!isIgnored) return;
    isIgnored = false;
    event.preventDefault();
    event.stopPropagation();
  }, { capture: true });
  // Who has written something meanwhile means the next tap.
  addEventListener('input', () => (hasChanged = false), { capture: true });
}
