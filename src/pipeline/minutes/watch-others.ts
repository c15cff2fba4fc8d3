import { App, on, recordings, stateOf, timeOf, type AppEvents, type Recording } from '../../core';
import { recordingHere } from '../../core/places/place';
import { pending } from './pending-queue';

const SHORTEST_MS = 15_000;
const LONGEST_MS = 300_000;

/** The list tells nothing of the steps after the transcription. An open recording is followed by its screen. */
const isUnclear = (record: Recording) => stateOf(record) === 'summarizing' && record.id !== recordingHere();

/**
 * Reads the list again while it has recordings in progress that this page doesn't follow: those of other devices, and those of
 * an app that was killed right after the upload. Until the user's return, they would seem to be processed.
 */
export function watchOthers(): void {
  let timer = 0;
  let turn = 0;
  let readAt = 0;
  /** Plans the next read of the list. Returns the recordings that need it. */
  const plan = (): Recording[] => {
    clearTimeout(timer);
    const awaited = App.records.filter((record) => (stateOf(record) === 'transcribing' || isUnclear(record)) && !pending.has(record.id));
    if (awaited.length === 0) return awaited;
    // Grows with the wait: a recording may be stuck for hours. An old one that is transcribed again has been changed just now.
    const begun = awaited.map(({ created_at, updated_at }) => timeOf({ created_at: updated_at ?? created_at }));
    const pauseMs = Math.min(LONGEST_MS, Math.max(SHORTEST_MS, (Date.now() - Math.max(...begun)) / 10));
    timer = window.setTimeout(readOn, readAt + pauseMs - performance.now());
    return awaited;
  };
  const readOn = async () => {
    // If the user opens a recording meanwhile, the next read isn't due at once.
    readAt = performance.now();
    // The return to a hidden page reads the list anyway.
    if (!document.hidden) await App.loadList({ silent: true }).catch(() => undefined);
    // A failed read emits no event that would plan the next one. Planned earlier, reads would pile up on a slow line.
    readAt = performance.now();
    plan();
  };
  const look = ({ id }: AppEvents['records-changed']) => {
    // The pause begins with the last list: else it would never end while the user opens one recording after the other.
    if (!id) readAt = performance.now();
    const awaited = plan();
    if (id) return;
    // Only one recording each time, because requests are limited.
    const unclear = awaited.filter(isUnclear);
    if (unclear.length > 0) void recordings.refresh(unclear[turn++ % unclear.length]!.id);
  };
  on('records-changed', look);
  // A recording that was open counts from now on, also if the list can't be read.
  on('view-entered', plan);
  look({});
}
