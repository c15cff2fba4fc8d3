import type { Record } from '../../core';
import { API, readEnvelope, type KestroInit } from '../../net';

const REPROCESS_MS = 60_000;

/**
 * Has the service make a recording's minutes again, or with `everything` its transcript too. Gives the record as it
 * is then; rejects when the service refused.
 */
export async function reprocess(id: string, what: 'minutes' | 'everything'): Promise<Record> {
  const request: KestroInit = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(what === 'minutes' ? { summary_only: true } : {}),
    __kestroTimeoutMs: REPROCESS_MS,
  };
  const reply = await readEnvelope<Record>(await fetch(API.recordReprocess(id), request));
  if (!reply.ok) throw new Error(reply.error?.message ?? 'reprocess refused');
  return { ...reply.data, id };
}
