import { $, App, on, recordings } from '../core';
import { firstInSight } from './keeping-place';
import { browse } from './list-screen';
import { refreshAround } from './refresh-around';
import { listNew } from './refresh-record';

// The newest recordings are refreshed whenever the list is opened. There may be thousands of older ones: these are
// refreshed only where the user looks, because another device may have renamed or deleted them.

const REST_MS = 250;

async function refreshRowsInSight(): Promise<void> {
  if (browse.records.length <= App.records.length) return;
  const row = firstInSight($('.phone-rec-list')!);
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
