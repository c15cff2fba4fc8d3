import { API, readEnvelope, type KestroInit } from '../../net';
import type { Recording } from './recording';

const REPROCESS_MS = 60_000;

/** Has the service work on a recording again. Gives the record as it is then; rejects when the service refused. */
export async function requestReprocess(id: string, what: { summary_only?: boolean }): Promise<Recording> {
  const request: KestroInit = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(what),
    __kestroTimeoutMs: REPROCESS_MS,
  };
  const reply = await readEnvelope<Recording>(await fetch(API.recordReprocess(id), request));
  if (!reply.ok) throw new Error(reply.error?.message ?? 'reprocess refused');
  return { ...reply.data, id };
}
