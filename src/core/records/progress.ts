import type { Recording } from './recording';

// The state of a recording's processing. All lists and screens use these rules.

export type RecordState = 'transcribing' | 'summarizing' | 'done' | 'tr_failed';

const hasText = (text?: string) => Boolean(text?.trim());

export const countOf = (list: unknown) => (Array.isArray(list) ? list.length : 0);

/** The processing state. List items lack `enrichment_status`, so only a single read is exact. */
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

export const hasWords = ({ transcript, transcript_preview }: Recording) => hasText(transcript) || hasText(transcript_preview);

/** True when processing has failed. A failed step counts only while its result is missing. */
export function isFailed(recording: Recording): boolean {
  const { metadata = {}, enrichment_status, summary } = recording;
  return enrichment_status === 'failed'
    || metadata.pipeline_failed === true
    || (metadata.summary_failed === true && !hasText(summary))
    || (metadata.asr_failed === true && !hasWords(recording));
}

/** True when the recording has no speech: processing it again would change nothing. */
export function isNoSpeech(recording: Recording): boolean {
  return recording.metadata?.asr_failure_reason === 'no_valid_audio' && !hasWords(recording);
}

export const isArchivedTranslation = ({ metadata }: Recording) => metadata?.source === 'conversation' || metadata?.source === 'listen';
