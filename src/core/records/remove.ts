import { FIRST_API, send, userSignal, type ServiceError } from '../../net';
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
 * Deletes a recording: it leaves the screen before the service has answered, and comes back when the service goes on
 * refusing, of which its user is told. Resolves with whether it is gone.
 */
export async function removeRecording(id: string): Promise<boolean> {
  const signal = userSignal();
  unanswered.tell(DELETION, id);
  takeOut(id);
  const isGone = await deleteAtService(id, signal);
  // It is finished when they are back.
  if (signal.aborted) return false;
  unanswered.forget(DELETION, id);
  if (!isGone) {
    telemetry('record_delete_giveup', 'warn', '删除重试三次未成', { id });
    recordings.hide(id, false);
    emit('record-kept');
    toast('删除失败');
  }
  // The service's list is the truth, whatever was answered.
  void App.loadList().catch(() => undefined);
  return isGone;
}

/** On a bad line, the page may have been closed before the service had heard of them: for their user, they are deleted. */
export async function finishDeletions(): Promise<void> {
  await ownIsBack();
  for (const { wish } of unanswered.of(DELETION)) void removeRecording(wish);
}

function takeOut(id: string): void {
  const next = neighbourOf(id);
  recordings.hide(id, true);
  emit('record-deleted', { id, next });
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
    // Gone already, perhaps from another device, is as good as deleted.
    const isGone = await send('DELETE', FIRST_API.record(id)).then(() => true, ({ status }: ServiceError) => status === 404);
    if (isGone || failures === TRIES) return isGone;
    // Later, the next user would be told that it was in vain.
    await Promise.race([left, new Promise((resolve) => setTimeout(resolve, 1500 * failures))]);
    if (signal.aborted) return false;
  }
}
