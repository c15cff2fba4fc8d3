import { App } from '../core';
import { endChange } from '../net/request';

/** Many recordings may finish in a row, and requests are limited. */
const PAUSE_MS = 5000;

let readAt = -Infinity;
let waiting = 0;

/** Reloads the list of recordings after a change, at most every five seconds. */
export function rereadList(): void {
  // The shell's uploads pass by the request layer. A read from before one, shared, would remove the new recording's row.
  endChange();
  clearTimeout(waiting);
  const rest = readAt + PAUSE_MS - performance.now();
  if (rest > 0) waiting = window.setTimeout(rereadList, rest);
  else {
    readAt = performance.now();
    void App.loadList({ silent: true }).catch(() => undefined);
  }
}
