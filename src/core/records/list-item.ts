import { hasMinutes, isFailed, isProcessing } from './progress';
import type { Recording, RecordMetadata } from './recording';
import { withUnchanged } from './unchanged';

/** Metadata whose absence in a list item means that it was removed. */
const NEWS: (keyof RecordMetadata)[] = [
  'asr_pending', 'asr_failed', 'asr_failure_reason', 'pipeline_failed', 'summary_failed', 'enrichment_status', 'eta_sec', 'pinned',
];

/** The known metadata that stays valid when a reply has none. */
export function lastingOf(metadata?: RecordMetadata): RecordMetadata {
  const lasting = { ...metadata };
  for (const name of NEWS) delete lasting[name];
  return lasting;
}

/** Fields that list items may lack. Some services send them empty then. Other empty fields, such as `tags`, are the user's changes. */
const LEFT_OUT = ['transcript', 'segments', 'todos', 'language'] as const;

/** Merges a list item into the known recording, which keeps what the item leaves out. */
export function withListItem(held: Recording | undefined, item: Recording): Recording {
  if (!held) return item;
  // Lists may be older than single reads: a finished recording never goes back to processing.
  if (!isProcessing(held) && !isFailed(held) && isProcessing(item)) return held;
  const known = { ...held, metadata: lastingOf(held.metadata) };
  // List items have no `enrichment_status`. Minutes in the item mean that any other known status is out of date.
  if (hasMinutes(item) && known.enrichment_status !== 'done') delete known.enrichment_status;
  const sent = { ...item };
  for (const name of LEFT_OUT) if (!sent[name]?.length) delete sent[name];
  return withUnchanged(held, { ...known, ...sent, metadata: { ...known.metadata, ...item.metadata } });
}
