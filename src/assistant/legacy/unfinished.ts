import { isForInputMethod } from '../../core/ui/input-method';

/** Enter that only picks a candidate of an input method must not submit the form. */
export function keepUnfinished(event: KeyboardEvent): void {
  if (event.key === 'Enter' && isForInputMethod(event)) event.preventDefault();
}
