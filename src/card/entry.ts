import { navigateTo } from '../core';

let searchRequested = false;

/** Opens the device page. `autoScan` also starts a search, unless a card is paired. */
export function openDevicePage({ autoScan = false } = {}): void {
  searchRequested = autoScan;
  navigateTo('pendev');
}

/** True once after the page was opened to add a card: coming back to it starts no search. */
export function takeSearchRequest(): boolean {
  const wasRequested = searchRequested;
  searchRequested = false;
  return wasRequested;
}
