import { isForInputMethod } from './input-method';

/** As high as what is typed into it; its style says how high at most. */
export function grow(field: HTMLElement): void {
  field.style.height = '';
  field.style.height = `${field.scrollHeight + field.offsetHeight - field.clientHeight}px`;
}

/** Enter sends what stands in the field; with Shift it begins another line. */
export const sendsOnEnter = (send: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.shiftKey || isForInputMethod(event)) return;
  event.preventDefault();
  send();
};
