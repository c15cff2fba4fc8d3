import { App, on, type Record } from '../core';
import { followRecord } from './follow-record';
import { pending } from './pending-queue';

// After the minutes are ready, the service goes on enriching them. The open record is read again once it has finished.

const EVERY_MS = 4000;
const LONGEST_MS = 150_000;

let followed = '';
let scope = new AbortController();

function followOpenRecord(record: Record | null): void {
  // The pending queue follows its own recordings, and reads the open one again itself.
  const id = record?.enrichment_status === 'processing' && !pending.has(record.id) ? record.id : '';
  if (id === followed) return;
  scope.abort();
  scope = new AbortController();
  followed = id;
  if (id) void showWhenEnriched(id, scope.signal);
}

async function showWhenEnriched(id: string, signal: AbortSignal): Promise<void> {
  const end = await followRecord(id, ({ enrichment_status }) => enrichment_status !== 'processing', {
    signal,
    pauseMs: () => EVERY_MS,
    until: Date.now() + LONGEST_MS,
  });
  if (typeof end === 'object' && end.enrichment_status === 'done' && !isEditing()) await App.setActive(id, { silent: true });
}

/** New minutes must not take the text from under a person's hands; they appear with the next reading. */
function isEditing(): boolean {
  const focused = document.activeElement as HTMLElement | null;
  return focused !== null && (focused.isContentEditable || focused.matches('input, textarea'));
}

export function installEnrichment(): void {
  on('record-changed', followOpenRecord);
  followOpenRecord(App.activeRecord);
}
