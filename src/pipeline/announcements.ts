import { emit } from '../core';
import type { PendingEvent } from './types';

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
