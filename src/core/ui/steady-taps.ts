/** Longest time between aiming and touching. */
const STEADY_MS = 400;

const timers = new WeakMap<HTMLElement, number>();

/**
 * Ignores taps on a list or on buttons for a moment, because they may be meant for what was there before. They reach what lies
 * beneath: where that takes taps too, use `noteUnasked`.
 */
export function ignoreTaps(element: HTMLElement): void {
  element.style.pointerEvents = 'none';
  clearTimeout(timers.get(element));
  timers.set(element, window.setTimeout(() => (element.style.pointerEvents = ''), STEADY_MS));
}

/** Ignores taps on a list for a moment after its entries have changed. `listed` is the initial state. */
export function steadyTaps(listed = ''): (list: HTMLElement, entries: string) => void {
  return (list, entries) => {
    if (entries === listed) return;
    listed = entries;
    ignoreTaps(list);
  };
}
