import { on, viewOf } from '../../core';

let forget: () => void = () => undefined;

/** A settings page leads to a deeper screen: back on the Me page, the user finds it open again. */
export function reopenOnReturn(open: () => void): void {
  forget();
  forget = on('view-entered', ({ view }) => {
    if (!viewOf(view)?.root) return;
    forget();
    if (view === 'me') open();
  });
}
