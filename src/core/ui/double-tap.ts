// The second tap of a double tap means what was there before the first one: what has come in its place ignores it.

const DOUBLE_TAP_MS = 300;
const NEAR_PX = 24;

let last = { x: 0, y: 0, at: -Infinity };
let hasChanged = false;

/** Something else may lie under the finger now. */
export function noteChange(): void {
  hasChanged = true;
}

export function installDoubleTap(): void {
  addEventListener('click', (event) => {
    const { clientX: x, clientY: y, timeStamp: at, detail } = event;
    // Keys and screen readers don't tap twice by haste.
    const isSecond = detail > 0 && hasChanged && at - last.at < DOUBLE_TAP_MS && Math.hypot(x - last.x, y - last.y) < NEAR_PX;
    last = { x, y, at };
    hasChanged = isSecond;
    if (!isSecond) return;
    event.preventDefault();
    event.stopPropagation();
  }, { capture: true });
  // Who has written something meanwhile means the next tap.
  addEventListener('input', () => (hasChanged = false), { capture: true });
}
