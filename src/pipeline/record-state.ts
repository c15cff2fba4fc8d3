import type { Recording } from '../core';
import type { PendingState } from './types';

/** How far a recording has come. Only a read of the single record tells it: list items lack the status. */
export function stateOf({ metadata, transcript, enrichment_status }: Recording): PendingState {
  if (metadata?.asr_pending === true) return 'transcribing';
  if (metadata?.asr_failed === true && !transcript?.trim()) return 'tr_failed';
  return enrichment_status === 'processing' ? 'summarizing' : 'done';
}

export function hasMinutes({ summary, decisions, todos }: Recording): boolean {
  return (typeof summary === 'string' && summary.trim() !== '') || countOf(decisions) > 0 || countOf(todos) > 0;
}

/** Minutes made of the live captions, to read while the real transcript is still being written. */
export function hasReadableDraft({ metadata }: Recording): boolean {
  return metadata?.summary_source === 'realtime_draft';
}

/** A transcript that is long enough to ask for minutes when they are missing. */
export function isWorthMinutes({ transcript }: Recording): boolean {
  return (transcript?.trim().length ?? 0) >= 10;
}

export const countOf = (list: unknown) => (Array.isArray(list) ? list.length : 0);
