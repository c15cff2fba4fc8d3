import { App } from '../core';

/** A batch that goes through would otherwise spend the requests that it needs itself. */
const PAUSE_MS = 5000;

let readAt = -Infinity;
let waiting = 0;

/** Shows in the list what the service has made: at once, and of many at intervals. */
export function rereadList(): void {
  clearTimeout(waiting);
  const rest = readAt + PAUSE_MS - performance.now();
  if (rest > 0) waiting = window.setTimeout(rereadList, rest);
  else {
    readAt = performance.now();
    void App.loadList({ silent: true }).catch(() => undefined);
  }
}
