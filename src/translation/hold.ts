// Keys that are held while somebody speaks, for those who don't hold them with a finger.

let isTapped = false;

/** `aria-pressed` of such a key: a screen reader tells of it at once, into the open microphone. Only after a tap is it needed. */
export const tellsPressed = (isHeld: boolean): boolean => isHeld && isTapped;

/** For keydown and keyup: the keyboard holds the key as a finger would. */
export const onHoldKey = (act: () => void) => (event: KeyboardEvent): void => {
  if (event.key !== ' ' && event.key !== 'Enter') return;
  // No click follows.
  event.preventDefault();
  isTapped = false;
  if (!event.repeat) act();
};

/** A screen reader can only tap: one tap begins, the next one ends. */
export const onTapOfReader = (toggle: () => void) => ({ detail }: MouseEvent): void => {
  if (detail !== 0) return;
  isTapped = true;
  toggle();
};
