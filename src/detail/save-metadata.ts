import { recordings, type Recording, type RecordMetadata } from '../core';
import { readWhole } from '../core/service-data/read-whole';
import { inTurn } from '../core/records/in-turn';
import { API, send } from '../net';

type Change = (now: RecordMetadata) => Partial<RecordMetadata>;

/**
 * Changes part of a recording's metadata. The service replaces the metadata as a whole, so the current state is read
 * first: it may contain changes that were made since the recording was opened.
 */
export const saveMetadata = (id: string, change: Change): Promise<void> => inTurn(id, () => changeMetadata(id, change));

/** `saveMetadata` for code that has the turn already. */
export async function changeMetadata(id: string, change: Change): Promise<void> {
  const { metadata } = await readWhole<Recording>(API.record(id), { metadata: recordings.get(id)?.metadata });
  const now = metadata ?? {};
  const changed = change(now);
  await send('PATCH', API.record(id), { metadata: { ...now, ...changed } });
  recordings.amend(id, ({ metadata }) => ({ metadata: { ...metadata, ...changed } }));
}
