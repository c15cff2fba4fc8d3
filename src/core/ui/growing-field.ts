import { isForInputMethod } from './input-method';

/** Adjusts a text area's height to its text. `max-height` in its style is the limit. */
export function grow(field: HTMLElement): void {
  field.style.height = '';
  field.style.height = `${field.scrollHeight + field.offsetHeight - field.clientHeight}px`;
}

/** Enter sends; Shift and Enter begin a new line. */
export const sendsOnEnter = (send: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.shiftKey || isForInputMethod(event)) return;
  event.preventDefault();
  send();
};
