// Push-to-talk keys for keyboards and screen readers.

let isTapped = false;

/**
 * The `aria-pressed` of a push-to-talk key. A screen reader announces a change at once, into the open microphone: only keys that
 * were tapped need it.
 */
export const tellsPressed = (isHeld: boolean): boolean => isHeld && isTapped;

/** For keydown and keyup of Space and Enter. */
export const onHoldKey = (act: () => void) => (event: KeyboardEvent): void => {
  if (event.key !== ' ' && event.key !== 'Enter') return;
  // Otherwise a click follows.
  event.preventDefault();
  isTapped = false;
  if (!event.repeat) act();
};

/** A screen reader sends only clicks: the first begins, the second ends. */
export const onScreenReaderTap = (toggle: () => void) => ({ detail }: MouseEvent): void => {
  if (detail !== 0) return;
  isTapped = true;
  toggle();
};
