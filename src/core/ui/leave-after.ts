import { $ } from '../dom';
import { noteChange } from './double-tap';
import { focusHeading } from './focus';

/** On touch screens, `:hover` stays on the last tapped element: only `:active` counts there. */
const IN_USE = matchMedia('(hover: hover)').matches ? ':hover, :focus-within' : ':active, :focus-within';

/**
 * Removes a message with buttons after `ms`, but not while a pointer or the focus is on it. Returns a function for its
 * buttons that removes it at once and moves the focus to the heading.
 */
export function leaveAfter(ms: number, message: HTMLElement): () => void {
  const gone = new AbortController();
  let timer = 0;
  const wait = () => {
    clearTimeout(timer);
    timer = window.setTimeout(() => (message.matches(IN_USE) ? wait() : remove()), ms);
  };
  const remove = () => {
    gone.abort();
    clearTimeout(timer);
    const hadFocus = message.contains(document.activeElement);
    message.remove();
    if (hadFocus) focusHeading($('.phone-view.active') ?? document.body);
  };
  // Tab restarts the time: the message is at the end of the page, which may be dozens of stops away.
  addEventListener('keydown', ({ key }) => key === 'Tab' && wait(), { signal: gone.signal });
  // The second tap of a double tap would hit what lies beneath. Without a tap on the message, the next one is meant for that.
  message.addEventListener('click', () => gone.signal.addEventListener('abort', noteChange), { capture: true });
  wait();
  return remove;
}
