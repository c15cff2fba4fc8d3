import { FIRST_API, send } from '../../net';
import { hasMinutes, isProcessing } from './progress';
import type { Recording } from './recording';
import { recordings } from './recordings';

const REPROCESS_MS = 60_000;

/**
 * Has the service make a recording's minutes again, or with `everything` its transcript too. Gives the recording as it
 * is then; rejects when the service refused.
 */
export async function reprocess(id: string, what: 'minutes' | 'everything'): Promise<Recording> {
  const answer = await send<Recording>('POST', FIRST_API.recordReprocess(id), what === 'minutes' ? { summary_only: true } : {}, { timeoutMs: REPROCESS_MS });
  // Where nothing came of it, the minutes of before are still there.
  recordings.amend(id, ({ summary, decisions, todos }) => (hasMinutes(answer) || isProcessing(answer) ? answer : { ...answer, summary, decisions, todos }));
  return { ...answer, id };
}
