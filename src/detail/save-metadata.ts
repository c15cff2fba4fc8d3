import { recordings, type RecordMetadata } from '../core';
import { API, send } from '../net';

type Change = (now: RecordMetadata) => Partial<RecordMetadata>;

let last: Promise<unknown> = Promise.resolve();

/**
 * Changes some of a recording's metadata. The service takes it whole, so it is read first: a mind map, a language or
 * another device's changes may have come since the recording was opened. One change waits for the other.
 */
export function saveMetadata(id: string, change: Change): Promise<void> {
  const saved = last.then(() => save(id, change));
  last = saved.catch(() => undefined);
  return saved;
}

async function save(id: string, change: Change): Promise<void> {
  const { metadata: now = {} } = await recordings.read(id);
  const changed = change(now);
  await send('PATCH', API.record(id), { metadata: { ...now, ...changed } });
  recordings.amend(id, ({ metadata }) => ({ metadata: { ...metadata, ...changed } }));
}
