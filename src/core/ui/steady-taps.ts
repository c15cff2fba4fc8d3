/** Longest time between aiming and touching. */
const STEADY_MS = 400;

/**
 * Ignores taps on a list for a moment after its entries have changed, because they may hit another entry than the one aimed
 * at. `listed` is the initial state.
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
