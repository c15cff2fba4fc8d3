import { recordings, type RecordMetadata } from '../core';
import { API, send } from '../net';
import { readAgain } from './read-again';

/**
 * Changes some of a recording's metadata. The service takes it whole, so it is read first: a mind map, a language or
 * another device's changes may have come since the recording was opened.
 */
export async function saveMetadata(id: string, change: (now: RecordMetadata) => Partial<RecordMetadata>): Promise<void> {
  const { metadata: now = {} } = await readAgain(id);
  const changed = change(now);
  await send('PATCH', API.record(id), { metadata: { ...now, ...changed } });
  recordings.amend(id, ({ metadata }) => ({ metadata: { ...metadata, ...changed } }));
}
