import type { Recording } from './recording';

// How far a recording is, and what is known to have failed. Every list, screen and follower asks here.

export type RecordState = 'transcribing' | 'summarizing' | 'done' | 'tr_failed';

const hasText = (text?: string) => Boolean(text?.trim());

export const countOf = (list: unknown) => (Array.isArray(list) ? list.length : 0);

/** Only a read of the single recording tells it all: list items lack the status. */
export function stateOf({ metadata, transcript, enrichment_status }: Recording): RecordState {
  if (metadata?.asr_pending === true) return 'transcribing';
  if (metadata?.asr_failed === true && !hasText(transcript)) return 'tr_failed';
  return enrichment_status === 'processing' ? 'summarizing' : 'done';
}

export function hasMinutes({ summary, decisions, todos }: Recording): boolean {
  return hasText(summary) || countOf(decisions) > 0 || countOf(todos) > 0;
}

export function isProcessing({ metadata, enrichment_status }: Recording): boolean {
  return enrichment_status === 'processing' || metadata?.asr_pending === true;
}

const hasWords = ({ transcript, transcript_preview }: Recording) => hasText(transcript) || hasText(transcript_preview);

/** A failed step counts only while its product is missing; a failure of the whole work always counts. */
export function isFailed(recording: Recording): boolean {
  const { metadata = {}, enrichment_status, summary } = recording;
  return enrichment_status === 'failed'
    || metadata.pipeline_failed === true
    || (metadata.summary_failed === true && !hasText(summary))
    || (metadata.asr_failed === true && !hasWords(recording));
}

/** Nobody was heard; trying again would change nothing. */
export function isNoSpeech(recording: Recording): boolean {
  return recording.metadata?.asr_failure_reason === 'no_valid_audio' && !hasWords(recording);
}

export const isArchivedTranslation = ({ metadata }: Recording) => metadata?.source === 'conversation' || metadata?.source === 'listen';
