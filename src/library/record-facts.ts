import { fmtDur, fmtWhen, isFailed, isNoSpeech, isProcessing, type Recording } from '../core';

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
  return [when && sourceOf(record) === 'card' ? `${when} 同步` : when, record.duration_sec ? fmtDur(record.duration_sec) : '', people ? `${people} 人` : '']
    .filter(Boolean)
    .join(' · ');
}
