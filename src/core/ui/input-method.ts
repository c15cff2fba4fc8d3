/** Enter takes a candidate, Escape drops it: such a key says nothing to the page. Safari marks it by its code alone. */
export const isForInputMethod = ({ isComposing, keyCode }: KeyboardEvent) => isComposing || keyCode === 229;
