/*
 * Starts the app from its caches, then refreshes the list and opens a record. It also registers
 * the loads that run when certain views are entered.
 */
import { App, define } from './app';
import { whenEntered } from './navigation';
import { lastOpened, showCachedList, showCachedRecord } from './records-store';

declare module './app' {
  interface AppOperations {
    /** Paints the caches, then refreshes behind them. */
    boot(): Promise<void>;
  }
}

async function boot(): Promise<void> {
  const warm = showCachedList();
  showCachedRecord();
  const openAtStart = App.activeId;
  // The timer yields once, so that the browser can paint the cached list before the request
  // starts.
  if (warm) await new Promise((resolve) => setTimeout(resolve));
  await App.loadList({ silent: true }).catch(() => undefined);
  // Whoever opened a record meanwhile keeps it.
  if (App.activeId !== openAtStart) return;
  // The last opened record wins if listed, otherwise the first; an empty list opens nothing.
  const wanted = App.records.find(({ id }) => id === lastOpened()) ?? App.records[0];
  if (wanted) await App.setActive(wanted.id, { silent: true });
}

export function installBoot(): void {
  define({ boot });
  whenEntered('rec', () => App.loadList());
  for (const view of ['agent', 'summary', 'confirm']) whenEntered(view, () => App.ensureActiveRecord());
}
