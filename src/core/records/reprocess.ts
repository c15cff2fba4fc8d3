import { FIRST_API, send } from '../../net';
import { hasMinutes } from './progress';
import type { Recording } from './recording';
import { recordings } from './recordings';

const REPROCESS_MS = 60_000;

/**
 * Has the service write the minutes again, or `everything` including the transcript. Returns the recording in its new state;
 * rejects when the service refuses.
 */
export async function reprocess(id: string, what: 'minutes' | 'everything'): Promise<Recording> {
  const body = what === 'minutes' ? { summary_only: true } : {};
  const answer = await send<Recording>('POST', FIRST_API.recordReprocess(id), body, { timeoutMs: REPROCESS_MS });
  recordings.amend(id, (known) => {
    // A reply without minutes keeps the old ones. New ones replace them whole: the service may leave out empty lists.
    const { summary, decisions, todos } = hasMinutes(answer) ? answer : known;
    return { ...answer, summary, decisions, todos };
  });
  return { ...answer, id };
}
