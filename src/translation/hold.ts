// Keys that are held while somebody speaks, for those who don't hold them with a finger.

/** For keydown and keyup: the keyboard holds the key as a finger would. */
export const onHoldKey = (act: () => void) => (event: KeyboardEvent): void => {
  if (event.key !== ' ' && event.key !== 'Enter') return;
  // No click follows.
  event.preventDefault();
  if (!event.repeat) act();
};

/** A screen reader can only tap: one tap begins, the next one ends. */
export const onTapOfReader = (toggle: () => void) => ({ detail }: MouseEvent): void => {
  if (detail === 0) toggle();
};
