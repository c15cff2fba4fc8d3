import { API, send } from '../../net';
import type { Recording } from './recording';

const REPROCESS_MS = 60_000;

/** Has the service work on a recording again. Gives the record as it is then; rejects when the service refused. */
export async function requestReprocess(id: string, what: { summary_only?: boolean }): Promise<Recording> {
  return { ...(await send<Partial<Recording>>('POST', API.recordReprocess(id), what, { timeoutMs: REPROCESS_MS })), id };
}
