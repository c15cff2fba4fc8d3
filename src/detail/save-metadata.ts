import { recordings, type RecordMetadata } from '../core';
import { API, send } from '../net';

/**
 * Changes some of a recording's metadata. The service takes it whole, so the newest known goes out: a mind map or a
 * language may have come since the recording was drawn.
 */
export async function saveMetadata(id: string, change: (now: RecordMetadata) => Partial<RecordMetadata>): Promise<void> {
  const now = recordings.get(id)?.metadata ?? {};
  const changed = change(now);
  await send('PATCH', API.record(id), { metadata: { ...now, ...changed } });
  recordings.amend(id, ({ metadata }) => ({ metadata: { ...metadata, ...changed } }));
}
