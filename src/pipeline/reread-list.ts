import { App } from '../core';
import { endChange } from '../net/request';

/** Many recordings may finish in a row, and requests are limited. */
const PAUSE_MS = 5000;

/** Ends with the last read and its pause. */
let last: Promise<unknown> = Promise.resolve();
let isPlanned = false;

/** Reloads the list of recordings after a change: one read at a time, at most every five seconds. */
export function rereadList(): void {
  // The shell's uploads pass by the request layer. A read from before one, shared, would remove the new recording's row.
  endChange();
  // The planned read begins after this change too.
  if (isPlanned) return;
  isPlanned = true;
  last = last.then(async () => {
    isPlanned = false;
    const pause = new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    try {
      await App.loadList({ silent: true });
    } catch {
      // The next change reads it again.
    }
    await pause;
  });
}
