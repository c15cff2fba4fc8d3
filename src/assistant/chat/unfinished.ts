/** With an input method, Enter takes a candidate; the question isn't finished yet. */
export function keepUnfinished(event: KeyboardEvent): void {
  if (event.key === 'Enter' && (event.isComposing || event.keyCode === 229)) event.preventDefault();
}
