import { isForInputMethod } from '../../core/ui/input-method';

/** With an input method, Enter takes a candidate; the question isn't finished yet. */
export function keepUnfinished(event: KeyboardEvent): void {
  if (event.key === 'Enter' && isForInputMethod(event)) event.preventDefault();
}
