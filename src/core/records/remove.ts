import { FIRST_API, send, userSignal, type ServiceError } from '../../net';
import { App } from '../app';
import { emit } from '../events';
import { telemetry } from '../telemetry';
import { timeOf } from './created';
import { isArchivedTranslation } from './progress';
import type { Recording } from './recording';
import { recordings } from './recordings';

const TRIES = 4;

/**
 * Deletes a recording: it leaves the screen before the service has answered, and comes back when the service goes on
 * refusing. Resolves with whether it is gone.
 */
export async function removeRecording(id: string): Promise<boolean> {
  takeOut(id);
  const isGone = await deleteAtService(id);
  if (!isGone) {
    telemetry('record_delete_giveup', 'warn', '删除重试三次未成', { id });
    recordings.hide(id, false);
    emit('record-kept');
  }
  // The service's list is the truth, whatever was answered.
  void App.loadList().catch(() => undefined);
  return isGone;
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

async function deleteAtService(id: string): Promise<boolean> {
  const signal = userSignal();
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
