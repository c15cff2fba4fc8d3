import { App, on, stateOf } from '../../core';
import { rereadList } from '../reread-list';
import { pending } from './pending-queue';

const PAUSE_MS = 15_000;

/**
 * Reads the list again while it has recordings in progress that this page doesn't follow: those of other devices, and those of
 * an app that was killed right after the upload. Until the user's return, they would seem to be processed.
 */
export function watchOthers(): void {
  let timer = 0;
  const look = () => {
    clearTimeout(timer);
    // The list tells nothing of the steps after the transcription.
    const isAwaited = App.records.some((record) => stateOf(record) === 'transcribing' && !pending.has(record.id));
    // The return to a hidden page reads the list anyway.
    if (isAwaited) timer = window.setTimeout(() => document.hidden || rereadList(), PAUSE_MS);
  };
  on('records-changed', ({ id }) => id || look());
  look();
}
