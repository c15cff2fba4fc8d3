import { FIRST_API, userSignal } from '../../net';
import { erase } from '../../net/erase';
import { ownIsBack } from '../../net/own-copy';
import { App } from '../app';
import { emit } from '../events';
import { telemetry } from '../telemetry/telemetry';
import { toast } from '../ui/toast';
import { unanswered } from '../service-data/unanswered';
import { timeOf } from './created';
import { isArchivedTranslation } from './progress';
import type { Recording } from './recording';
import { recordings } from './recordings';

const TRIES = 4;
const DELETION = 'deletion';

/**
 * Deletes a recording. It disappears at once, and comes back with a message if the service keeps refusing. Resolves with
 * true when it is deleted.
 */
export async function removeRecording(id: string): Promise<boolean> {
  const signal = userSignal();
  unanswered.add(DELETION, id);
  takeOut(id);
  const isGone = await deleteAtService(id, signal);
  // `finishDeletions` goes on when the user is back.
  if (signal.aborted) return false;
  unanswered.forget(DELETION, id);
  if (isGone) {
    emit('record-deleted', { id });
  } else {
    telemetry('record_delete_giveup', 'warn', '删除重试三次未成', { id });
    recordings.hide(id, false);
    emit('record-kept', { id });
    toast('删除失败');
  }
  // Read the list again: the deletion may have worked in spite of the error.
  void App.loadList().catch(() => undefined);
  return isGone;
}

/** Repeats deletions that the service hadn't answered when the page was closed. */
export async function finishDeletions(): Promise<void> {
  await ownIsBack();
  for (const { wish } of unanswered.of(DELETION)) void removeRecording(wish);
}

function takeOut(id: string): void {
  const next = neighbourOf(id);
  recordings.hide(id, true);
  emit('record-hidden', { id, next });
}

/** The next older recording, else the next newer one. */
function neighbourOf(id: string): Recording | undefined {
  const all = recordings.all().filter((recording) => !isArchivedTranslation(recording)).sort((one, other) => timeOf(other) - timeOf(one));
  const place = all.findIndex((recording) => recording.id === id);
  return place < 0 ? undefined : (all[place + 1] ?? all[place - 1]);
}

async function deleteAtService(id: string, signal: AbortSignal): Promise<boolean> {
  const left = new Promise((resolve) => signal.addEventListener('abort', resolve));
  for (let failures = 1; ; failures++) {
    const isGone = await erase(FIRST_API.record(id)).then(() => true, () => false);
    if (isGone || failures === TRIES) return isGone;
    // No waiting after the user has left: the next one would see the message.
    await Promise.race([left, new Promise((resolve) => setTimeout(resolve, 1500 * failures))]);
    if (signal.aborted) return false;
  }
}
