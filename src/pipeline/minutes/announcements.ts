import { countOf, emit, type Recording } from '../../core';
import type { PendingEntry, PendingEvent } from '../types';
import { countDown, entryRow, remainingText } from './waiting-time';

declare global {
  interface Window {
    /** The last full announcement. */
    __kxPendingLast?: PendingEvent;
  }
}

/** Tells everybody of a step: features through the typed event, scripts outside the bundle through the document. */
export function announce(detail: PendingEvent): void {
  document.dispatchEvent(new CustomEvent('kx:pending', { detail }));
  emit('pending-changed', detail);
}

/** How far an awaited recording has come; `record` is what the service said of it just now. */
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
