import { navigateTo } from '../core';

let searchWanted = false;

/** Opens the device page; `autoScan` looks for a card at once unless there is one. */
export function openDevicePage({ autoScan = false } = {}): void {
  searchWanted = autoScan;
  navigateTo('pendev');
}

/** Whether the page was opened to add a card. Told once: coming back to it searches for nothing. */
export function takeSearchWish(): boolean {
  const wanted = searchWanted;
  searchWanted = false;
  return wanted;
}
