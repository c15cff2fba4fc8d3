/** True for keys that the input method uses: Enter accepts a candidate, Escape drops it. Safari sets only `keyCode`. */
export const isForInputMethod = ({ isComposing, keyCode }: KeyboardEvent) => isComposing || keyCode === 229;
