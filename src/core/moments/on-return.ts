/** Runs `again` when the user comes back to the page, or the network does: what is on screen may be of yesterday, or a failure that is over. */
export function onReturn(again: () => unknown, signal?: AbortSignal): void {
  document.addEventListener('visibilitychange', () => document.hidden || again(), { signal });
  addEventListener('online', again, { signal });
}
