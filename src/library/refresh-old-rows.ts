import { $, $$, App, on, recordings } from '../core';
import { browse } from './list-screen';
import { refreshAround } from './refresh-around';
import { listNew } from './refresh-record';

// The newest recordings are refreshed whenever the list is opened. There may be thousands of older ones: these are
// refreshed only where the user looks, because another device may have renamed or deleted them.

const REST_MS = 250;

/** The row in the middle of the screen. Undefined if the list is covered. */
function rowInSight(): HTMLElement | undefined {
  const host = $('.phone-rec-list')!;
  if ($('.kx-rl-browse', host)!.offsetHeight === 0) return undefined;
  const { top, height } = host.getBoundingClientRect();
  const rows = $$('.kx-rl-browse .kx-rl-row', host);
  let [above, below] = [0, rows.length];
  while (below - above > 1) {
    const between = (above + below) >> 1;
    if (rows[between]!.getBoundingClientRect().top <= top + height / 2) above = between;
    else below = between;
  }
  return rows[above];
}

async function refreshRowsInSight(): Promise<void> {
  if (browse.records.length <= App.records.length) return;
  const row = rowInSight();
  // The user may have scrolled on.
  if (row && (await refreshAround(browse, row.dataset.id!))) void refreshRowsInSight();
}

function noteNewest(): void {
  browse.recentlyRead = new Set(App.records.map(({ id }) => id));
  void refreshRowsInSight();
}

export function watchOldRows(): void {
  let timer = 0;
  const rest = () => {
    clearTimeout(timer);
    timer = window.setTimeout(() => void refreshRowsInSight(), REST_MS);
  };
  $('.phone-rec-list')!.addEventListener('scroll', rest, { passive: true });
  on('records-changed', ({ id }) => id || noteNewest());
  // Pages that were loaded during a failed deletion have replaced the list without its row.
  on('record-kept', ({ id }) => {
    const record = recordings.get(id);
    if (record) listNew(record);
  });
  noteNewest();
}
