import { fmtDay, fmtDur, fmtWhen, isFailed, isNoSpeech, isProcessing, type Recording } from '../core';
import { dated, isFromCard } from '../core/records/dated';

export type Condition = 'silent' | 'failed' | 'processing' | 'done';

export function conditionOf(record: Recording): Condition {
  if (isFailed(record)) return isNoSpeech(record) ? 'silent' : 'failed';
  return isProcessing(record) ? 'processing' : 'done';
}

export type Source = 'card' | 'import' | 'phone';

export function sourceOf(record: Recording): Source {
  const { metadata, source_app } = record;
  if (isFromCard(record)) return 'card';
  return [source_app, metadata?.source_app, metadata?.source].includes('import') ? 'import' : 'phone';
}

/** 3月7日 09:05 or 2025年3月7日 09:05, 24:10, 3 人 */
export function factsOf(record: Recording): { when: string; length: string; people: string } {
  const when = fmtWhen(record.created_at).replace(/^\d+月\d+/, fmtDay(record.created_at));
  const people = record.people?.length;
  return {
    when: dated(record, when),
    length: record.duration_sec ? fmtDur(record.duration_sec) : '',
    people: people ? `${people} 人` : '',
  };
}
