import { $ } from '../dom';
import { focusHeading } from './focus';

/** A finger leaves `:hover` behind where it has tapped. */
const IN_USE = matchMedia('(hover: hover)').matches ? ':hover, :focus-within' : ':active, :focus-within';

/**
 * Takes a message with buttons away when its time is over, but never from under a finger or the keyboard's focus.
 * Returns the function that takes it away at once, as its buttons do: the focus goes on from the heading.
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
  // The message stands at the end of the page, which may be dozens of Tab stops away.
  addEventListener('keydown', ({ key }) => key === 'Tab' && wait(), { signal: gone.signal });
  wait();
  return remove;
}
