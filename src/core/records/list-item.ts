import { hasMinutes, isFailed, isProcessing } from './progress';
import type { Recording, RecordMetadata } from './recording';

/** What a list tells by leaving it out. */
const NEWS: (keyof RecordMetadata)[] = [
  'asr_pending', 'asr_failed', 'asr_failure_reason', 'pipeline_failed', 'summary_failed', 'enrichment_status', 'eta_sec', 'pinned',
];

/** What stays true of known metadata when an answer leaves them out. */
export function lastingOf(metadata?: RecordMetadata): RecordMetadata {
  const lasting = { ...metadata };
  for (const name of NEWS) delete lasting[name];
  return lasting;
}

/** Lays an item of a list over what is known of the recording: a list leaves out its texts, for one. */
export function withListItem(held: Recording | undefined, item: Recording): Recording {
  if (!held) return item;
  // A list can lag behind a single read; what was seen finished doesn't go back to work.
  if (!isProcessing(held) && !isFailed(held) && isProcessing(item)) return held;
  const known = { ...held, metadata: lastingOf(held.metadata) };
  // A list doesn't say how far the work on the minutes is, but it has them when they are there.
  if (hasMinutes(item)) delete known.enrichment_status;
  const newer = { ...known, ...item, metadata: { ...known.metadata, ...item.metadata } };
  return isSame(held, newer) ? held : newer;
}

function isSame(one: Recording, other: Recording): boolean {
  const names = Object.keys({ ...one, ...other }) as (keyof Recording)[];
  return names.every((name) => one[name] === other[name] || JSON.stringify(one[name]) === JSON.stringify(other[name]));
}
