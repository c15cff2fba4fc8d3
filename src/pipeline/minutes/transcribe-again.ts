import { hasWords, isFailed, recordings, reprocess, stateOf, type Recording } from '../../core';
import { entryOf } from './pending-entries';
import { isWorthMinutes } from './record-state';

/** Only the minutes are missing, which `pending` requests. */
const lacksOnlyMinutes = ({ metadata, transcript }: Recording) =>
  metadata?.summary_failed === true && !metadata.asr_failed && !metadata.pipeline_failed && isWorthMinutes({ transcript });

/**
 * Has the service transcribe a failed recording again, unless it has been mended since this page read it: a new transcript would
 * overwrite the corrections of another device. Returns the recording in its new state, for `pending` to follow.
 */
export async function transcribeAgain(id: string): Promise<Recording> {
  const known = recordings.get(id);
  const now = await recordings.read(id);
  const state = stateOf(now);
  const isAtWork = state === 'transcribing' || state === 'summarizing';
  // The service hasn't finished it in hours.
  if (isAtWork && entryOf(id)?.expiredAt) return reprocess(id, state === 'summarizing' && hasWords(now) ? 'minutes' : 'everything');
  const hadWords = known !== undefined && hasWords(known);
  const isMended = hadWords ? !isFailed(now) || lacksOnlyMinutes(now) : hasWords(now);
  return isMended || (isAtWork && !now.metadata?.pipeline_failed) ? now : reprocess(id, 'everything');
}
