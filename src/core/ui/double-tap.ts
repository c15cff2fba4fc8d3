// Ignores taps that were meant for what was under the finger before: the second tap of a double tap when the first one has changed
// the screen, a slower one on what has just opened, those on what has just opened by itself, and those of a finger that goes on
// tapping a slow button when the reply has closed its overlay.

const DOUBLE_TAP_MS = 300;
/** Longest time until people see what has opened under their finger. */
const UNSEEN_MS = 600;
/** Longer than the pauses of a finger that goes on tapping. */
const PAUSE_MS = 1200;
/** Longer than the pause of a double tap, shorter than those of a finger that steps back three times a second. */
const BOUNCE_MS = 150;
const NEAR_PX = 24;

let last = { x: 0, y: 0, at: -Infinity, isBack: false };
let hasChanged = false;
/** The last tap has repeated the one before, though nothing had changed: the user is impatient. */
let isRepeated = false;
/** What lay beneath the overlay that has closed since the last tap. What has appeared since can be tapped at once. */
let uncovered: Element | null = null;
/** When it has closed, if it did so by itself. */
let surprisedAt = -Infinity;
/** When something has opened since the last tap. */
let openedAt = -Infinity;
/** What has appeared by itself last, and when. */
let unasked: { element?: Element; at: number } = { at: -Infinity };

/** Call it when the screen has changed, so that another control may be under the finger. */
export function noteChange(): void {
  hasChanged = true;
}

/** Call it when something new covers the screen, or moves under the finger. */
export function noteOpening(): void {
  noteChange();
  openedAt = performance.now();
}

/** Call it when something appears that the user hasn't asked for: no tap on it counts until they can have seen it. */
export function noteUnasked(element: Element): void {
  unasked = { element, at: performance.now() };
  // Its buttons don't look pressed meanwhile.
  element.classList.add('unseen');
  setTimeout(() => element.classList.remove('unseen'), UNSEEN_MS);
}

/** Call it when an earlier screen is shown again, which the user knows. */
export function noteReturn(): void {
  noteChange();
  openedAt = -Infinity;
}

/** Call it when an overlay has closed. */
export function noteUncovered(beneath: Element | null): void {
  uncovered = beneath;
  // Taps and the back key close overlays during their event; replies and timers come without one.
  surprisedAt = window.event ? -Infinity : performance.now();
}

/** The next tap is meant for what is there now. */
function forgetChanges(): void {
  hasChanged = false;
  uncovered = null;
  openedAt = -Infinity;
}

/** True for a tap at the place of the last one, less than `ms` later. */
function follows({ clientX, clientY, timeStamp }: MouseEvent, ms: number): boolean {
  return timeStamp - last.at < ms && Math.hypot(clientX - last.x, clientY - last.y) < NEAR_PX;
}

/** Back buttons have the same name on all screens, and the same place on most. */
const isBack = ({ target }: Event) => (target as Element).closest('[aria-label^=返回]') !== null;

/** True for a tap that steps back again: it is meant for whichever screen the last one has led to. */
const stepsOn = (event: Event) => last.isBack && isBack(event);

/** True for a tap that is meant for nothing. The next one is judged as if it hadn't been. */
function isVoid(event: MouseEvent): boolean {
  if (stepsOn(event)) return event.timeStamp - last.at < BOUNCE_MS;
  return event.timeStamp - unasked.at < UNSEEN_MS && unasked.element!.contains(event.target as Node);
}

/** True for a tap that was meant for what was there before the change. */
function isLate(event: MouseEvent): boolean {
  if (stepsOn(event)) return false;
  if (event.timeStamp - openedAt < UNSEEN_MS && follows(event, PAUSE_MS)) return true;
  // After a single tap, the next one is meant for what is there now, such as a key that is held to talk or the next entry of a
  // list, unless the user can't have seen it yet.
  const isBlind = isRepeated || event.timeStamp - surprisedAt < DOUBLE_TAP_MS;
  if (isBlind && uncovered?.contains(event.target as Node)) return follows(event, PAUSE_MS);
  return hasChanged && follows(event, DOUBLE_TAP_MS);
}

export function installDoubleTap(): void {
  let isIgnored = false;
  let leavesNoTrace = false;
  const note = (event: MouseEvent) => {
    // An ignored tap is a sign of impatience only after an overlay has closed by itself. The second tap of a double tap is none, nor is
    // a key that was held to talk: its click comes late.
    const isImpatient = surprisedAt > openedAt && !follows(event, DOUBLE_TAP_MS);
    isRepeated = follows(event, PAUSE_MS) && (isIgnored ? isRepeated || isImpatient : !hasChanged);
    last = { x: event.clientX, y: event.clientY, at: event.timeStamp, isBack: isBack(event) };
    if (isIgnored) hasChanged = true;
    else forgetChanges();
  };
  // Some controls act on `pointerdown`.
  addEventListener('pointerdown', (event) => {
    leavesNoTrace = isVoid(event);
    isIgnored = leavesNoTrace || isLate(event);
    if (isIgnored) event.stopPropagation();
  }, { capture: true });
  // Disabled buttons get no click.
  addEventListener('pointerup', (event) => (event.target as Element).closest(':disabled') && note(event), { capture: true });
  addEventListener('click', (event) => {
    // `detail` is 0 for clicks by keyboard, screen reader or script.
    if (event.detail === 0) return;
    leavesNoTrace ||= isVoid(event);
    isIgnored ||= leavesNoTrace || isLate(event);
    if (!leavesNoTrace) note(event);
    if (!isIgnored) return;
    isIgnored = leavesNoTrace = false;
    event.preventDefault();
    event.stopPropagation();
  }, { capture: true });
  addEventListener('input', forgetChanges, { capture: true });
}
