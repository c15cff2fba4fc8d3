import { recordings, type RecordMetadata } from '../core';
import { API, send, userSignal } from '../net';

type Change = (now: RecordMetadata) => Partial<RecordMetadata>;

let last: Promise<unknown> = Promise.resolve();

/** One change of metadata waits for the other, also where the service has an address of its own for it. */
export function inTurn<Answer>(change: () => Promise<Answer>): Promise<Answer> {
  const signal = userSignal();
  const answer = last.then(() => {
    signal.throwIfAborted();
    return change();
  });
  last = answer.catch(() => undefined);
  return answer;
}

/**
 * Changes some of a recording's metadata. The service takes it whole, so it is read first: a mind map, a language or
 * another device's changes may have come since the recording was opened.
 */
export const saveMetadata = (id: string, change: Change): Promise<void> => inTurn(() => save(id, change));

async function save(id: string, change: Change): Promise<void> {
  const { metadata: now = {} } = await recordings.read(id);
  const changed = change(now);
  await send('PATCH', API.record(id), { metadata: { ...now, ...changed } });
  recordings.amend(id, ({ metadata }) => ({ metadata: { ...metadata, ...changed } }));
}
