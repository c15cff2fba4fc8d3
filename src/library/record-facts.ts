import { fmtDur, fmtWhen, type Recording } from '../core';

const hasText = (text?: string) => !!text?.trim();

/** A failed step counts only while its product is missing; a failure of the whole work always counts. */
export function isFailed({ metadata = {}, enrichment_status, summary, transcript, transcript_preview }: Recording): boolean {
  return enrichment_status === 'failed'
    || metadata.pipeline_failed === true
    || (metadata.summary_failed === true && !hasText(summary))
    || (metadata.asr_failed === true && !hasText(transcript) && !hasText(transcript_preview));
}

export function isProcessing({ metadata, enrichment_status }: Recording): boolean {
  return enrichment_status === 'processing' || metadata?.asr_pending === true;
}

export function isNoSpeech({ metadata, transcript, transcript_preview }: Recording): boolean {
  return metadata?.asr_failure_reason === 'no_valid_audio' && !hasText(transcript) && !hasText(transcript_preview);
}

export type Condition = 'silent' | 'failed' | 'processing' | 'done';

export function conditionOf(record: Recording): Condition {
  if (isFailed(record)) return isNoSpeech(record) ? 'silent' : 'failed';
  return isProcessing(record) ? 'processing' : 'done';
}

export type Source = 'card' | 'import' | 'phone';

export function sourceOf({ metadata, source_app }: Recording): Source {
  if (metadata?.import_source_kind === 'pen') return 'card';
  return [source_app, metadata?.source_app, metadata?.source].includes('import') ? 'import' : 'phone';
}

/** 3月7日 09:05 · 24:10 · 3 人 */
export function metaLine(record: Recording): string {
  const when = fmtWhen(record.created_at).replace(/^(\d+月\d+)/, '$1日');
  const people = record.people?.filter(Boolean).length;
  // A recording card's files are dated by their transfer.
  return [when && sourceOf(record) === 'card' ? `${when} 同步` : when, fmtDur(record.duration_sec), people ? `${people} 人` : '']
    .filter(Boolean)
    .join(' · ');
}
