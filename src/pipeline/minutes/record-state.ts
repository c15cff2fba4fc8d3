import { hasMinutes, stateOf, type Recording } from '../../core';

/** The record has first minutes made from the live captions, to read until the real transcript is there. */
export function hasReadableDraft({ metadata }: Recording): boolean {
  return metadata?.summary_source === 'realtime_draft';
}

/** The record has minutes that were made from its transcript. */
export function hasFinalMinutes(record: Recording): boolean {
  return hasMinutes(record) && !hasReadableDraft(record) && stateOf(record) !== 'transcribing';
}

/** The transcript is long enough to request missing minutes. */
export function isWorthMinutes({ transcript }: Pick<Recording, 'transcript'>): boolean {
  return (transcript?.trim().length ?? 0) >= 10;
}

/** The record has its minutes, or is too short for any: "买牛奶。" */
export function isComplete(record: Recording): boolean {
  return hasMinutes(record) || (Boolean(record.transcript?.trim()) && !isWorthMinutes(record));
}
