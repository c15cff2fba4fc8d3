import { hasMinutes, type Recording } from '../../core';

/** Minutes made of the live captions, to read while the real transcript is still being written. */
export function hasReadableDraft({ metadata }: Recording): boolean {
  return metadata?.summary_source === 'realtime_draft';
}

/** A transcript that is long enough to ask for minutes when they are missing. */
export function isWorthMinutes({ transcript }: Pick<Recording, 'transcript'>): boolean {
  return (transcript?.trim().length ?? 0) >= 10;
}

/** With its minutes, or too short for any: "买牛奶。" */
export function isUnderstood(record: Recording): boolean {
  return hasMinutes(record) || (Boolean(record.transcript?.trim()) && !isWorthMinutes(record));
}
