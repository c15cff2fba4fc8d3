import { recordings, stateOf, type Recording } from '../core';
import { followRecord, pending } from '../pipeline';
import { repaint } from './shown';

const PAUSE_MS = 5000;
const GIVE_UP_MS = 30 * 60_000;

let followed = '';
let scope = new AbortController();

export const isUnfinished = (record: Recording) => ['transcribing', 'summarizing'].includes(stateOf(record));

/**
 * Shows progress of the service's work while its recording is on screen. Recordings made on this device are followed by
 * the pipeline; this is for recordings of other devices.
 */
export function keepFresh(record: Recording | null): void {
  const wanted = record && isUnfinished(record) && !pending.has(record.id) ? record.id : '';
  if (wanted === followed) return;
  scope.abort();
  followed = wanted;
  if (!wanted) return;
  scope = new AbortController();
  const { signal } = scope;
  const until = Date.now() + GIVE_UP_MS;
  const isNews = (now: Recording) => stateOf(now) !== stateOf(record!) || now.metadata?.summary_source !== record!.metadata?.summary_source;
  // A redraw could take away the field that somebody types into.
  void followRecord(wanted, (now) => isNews(now) && !isEditing(), { signal, pauseMs: () => PAUSE_MS, until }).then(async (end) => {
    if (signal.aborted || typeof end === 'string') return;
    await recordings.refresh(wanted);
    if (signal.aborted) return;
    followed = '';
    repaint();
  });
}

function isEditing(): boolean {
  const focused = document.activeElement as HTMLElement | null;
  return focused !== null && (focused.isContentEditable || focused.matches('input:not([type="range"]), textarea'));
}
