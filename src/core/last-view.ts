import { loadItem, saveItem } from '../net';
import { App } from './app';
import { resume } from './back-stack';
import { on } from './events';
import { viewOf } from './views';

const LAST_VIEW = 'kx_last_view';
/** Later than this, a view that changes by itself would surprise. */
const PATIENCE_MS = 10_000;

/** Where the user was when they reloaded the page; null once they have gone somewhere themselves. */
let wanted: string | null = null;

export function installLastView(): void {
  const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  const last = loadItem(LAST_VIEW);
  if (load?.type === 'reload' && viewOf(last)?.restored) wanted = last;
  on('view-entered', ({ view }) => {
    wanted = null;
    saveItem(LAST_VIEW, view);
  });
}

/** Returns to the view of before the reload, as soon as it is loaded and has something to show. */
export function restoreLastView(): void {
  if (!wanted || (!App.activeId && App.records.length === 0)) return;
  if (performance.now() > PATIENCE_MS) return;
  if (wanted === 'summary') App.summaryMode = 'detail';
  resume(wanted);
}
