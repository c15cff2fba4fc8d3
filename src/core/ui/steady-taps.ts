/** Longest time between aiming and touching. */
const STEADY_MS = 400;

const timers = new WeakMap<HTMLElement, number>();

/** Ignores taps on a list for a moment, because they may hit another entry than the one aimed at. */
export function ignoreTaps(list: HTMLElement): void {
  list.style.pointerEvents = 'none';
  clearTimeout(timers.get(list));
  timers.set(list, window.setTimeout(() => (list.style.pointerEvents = ''), STEADY_MS));
}

/** Ignores taps on a list for a moment after its entries have changed. `listed` is the initial state. */
export function steadyTaps(listed = ''): (list: HTMLElement, entries: string) => void {
  return (list, entries) => {
    if (entries === listed) return;
    listed = entries;
    ignoreTaps(list);
  };
}
