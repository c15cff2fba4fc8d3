import { countOf, emit, type Recording } from '../../core';
import type { PendingEntry, PendingEvent } from '../types';
import { countDown, entryRow, remainingText } from './waiting-time';

declare global {
  interface Window {
    /** The last full announcement. */
    __kxPendingLast?: PendingEvent;
  }
}

/** Emits the typed event for features, and a document event for scripts outside the bundle. */
export function announce(detail: PendingEvent): void {
  document.dispatchEvent(new CustomEvent('kx:pending', { detail }));
  emit('pending-changed', detail);
}

/** The present progress of an awaited recording; `record` is the service's latest answer. */
export function stepOf(entry: PendingEntry, record: Recording | null = null): PendingEvent {
  const { recId, state, kind, sub, pct } = entryRow(entry);
  const remainText = remainingText(countDown(entry));
  return { recId, state, kind, sub, pct, remainText, data: record, decisions: countOf(record?.decisions), todos: countOf(record?.todos) };
}

export function announceEntry(entry: PendingEntry, record?: Recording): void {
  const step = stepOf(entry, record);
  window.__kxPendingLast = step;
  announce(step);
}
