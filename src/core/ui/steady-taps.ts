/** As long as a finger may take that was already on its way. */
const STEADY_MS = 400;

/**
 * A list whose entries have moved or read otherwise takes no taps for a moment: one that was meant for an entry must not
 * hit another. `listed` are those that stand there already.
 */
export function steadyTaps(listed = ''): (list: HTMLElement, entries: string) => void {
  let timer = 0;
  return (list, entries) => {
    if (entries === listed) return;
    listed = entries;
    list.style.pointerEvents = 'none';
    clearTimeout(timer);
    timer = window.setTimeout(() => (list.style.pointerEvents = ''), STEADY_MS);
  };
}
