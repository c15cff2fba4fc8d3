/** Runs `again` when the page is shown again or the network or the service returns, to refresh old data and repeat failed reads. */
export function onReturn(again: () => unknown, signal?: AbortSignal): void {
  document.addEventListener('visibilitychange', () => document.hidden || again(), { signal });
  addEventListener('online', again, { signal });
}
