import { readEnvelope, type KestroInit } from '../net';

/** A change on the service. Gives the reply's data; rejects when the service refused. */
export async function send<Data>(method: 'POST' | 'PATCH' | 'PUT' | 'DELETE', address: string, body: object = {}): Promise<Data> {
  const request: KestroInit = { method, headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) };
  const response = await fetch(address, request);
  const reply = await readEnvelope<Data>(response);
  if (!response.ok || !reply.ok) throw new Error(reply.error?.message ?? `HTTP ${response.status}`);
  return reply.data as Data;
}
