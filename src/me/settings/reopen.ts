import { on, viewOf } from '../../core';

let forget: () => void = () => undefined;

/** Reopens a settings page when the user returns to the Me page from a deeper screen. */
export function reopenOnReturn(open: () => void): void {
  forget();
  forget = on('view-entered', ({ view }) => {
    if (!viewOf(view)?.root) return;
    forget();
    if (view === 'me') open();
  });
}
