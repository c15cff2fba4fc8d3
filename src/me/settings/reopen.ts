import { navigateTo, on, viewOf } from '../../core';
import type { Page } from '../../core/ui/page';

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

/** Leaves a settings page for a deeper screen, from which the user returns to it. */
export function leaveFor(view: string, page: Page, reopen: () => void): void {
  page.close();
  reopenOnReturn(reopen);
  navigateTo(view);
}
