/** A finger leaves `:hover` behind where it has tapped. */
const IN_USE = matchMedia('(hover: hover)').matches ? ':hover, :focus-within' : ':active, :focus-within';

/** Takes a message with buttons away when its time is over, but never from under a finger or the keyboard's focus. */
export function leaveAfter(ms: number, message: HTMLElement): void {
  const timer = setInterval(() => {
    if (message.matches(IN_USE)) return;
    clearInterval(timer);
    message.remove();
  }, ms);
}
