import { hasMinutes, recordings, stateOf, type Recording } from '../core';
import { followRecord, pending } from '../pipeline';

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
  // A list may show it as finished while its minutes are still being refined: only its own answer ends this.
  const isWanted = record && (record.id === followed || isUnfinished(record)) && !pending.has(record.id);
  const wanted = isWanted ? record.id : '';
  if (wanted === followed) return;
  scope.abort();
  followed = wanted;
  if (!wanted) return;
  scope = new AbortController();
  const { signal } = scope;
  let last = record!;
  const show = (now: Recording, asked: number) => {
    const isNews = stateOf(now) !== stateOf(last)
      || now.metadata?.summary_source !== last.metadata?.summary_source
      // Further steps may take long.
      || (hasMinutes(now) && !hasMinutes(last));
    // A redraw could take away the field that somebody types into.
    if (!isNews || isEditing()) return false;
    last = recordings.put(now, asked);
    return !isUnfinished(last);
  };
  void followRecord(wanted, show, { signal, pauseMs: () => PAUSE_MS, until: Date.now() + GIVE_UP_MS }).then((end) => {
    if (!signal.aborted && typeof end !== 'string') followed = '';
  });
}

function isEditing(): boolean {
  const focused = document.activeElement as HTMLElement | null;
  return focused !== null && (focused.isContentEditable || focused.matches('input:not([type="range"]), textarea'));
}
