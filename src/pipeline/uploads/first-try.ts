import type { Recording } from '../../core';
import { within } from '../../net';
import { withLock } from '../../net/lock';
import { rereadList } from '../reread-list';
import type { LocalAudio, NativeUploadPayload, WebUploadPayload } from '../types';
import { deliver } from './deliver';
import type { Kept } from './kept';
import { newId, type ToSend } from './offline-store';
import { enqueue, keptInQueue, type EnqueueUpload } from './queued-uploads';
import { messageOf, stopAfter, verdictOf } from './retry-policy';
import { endSending, LATE_MS, lockOf, recordUnderWay } from './under-way';

export interface SendOptions extends Pick<EnqueueUpload, 'owner' | 'copy' | 'whenSafe'> {
  /** Made once the service has the recording. */
  localAudio?(): LocalAudio | null;
}

/** A recording that waits now, and why. */
export interface Unsent {
  error: unknown;
  kept: Kept;
}

/**
 * Sends a recording that has just ended, whatever else is being sent. It is stored here only once that has failed or takes
 * long, for its recorder still has it. Gives nothing when its row tells what becomes of it.
 */
export async function send(type: 'web' | 'native', payload: WebUploadPayload | NativeUploadPayload, { localAudio, ...options }: SendOptions): Promise<Recording | Unsent | undefined> {
  const item = { id: newId(), type, payload, userId: options.owner } as ToSend;
  const { id } = item;
  const underWay = recordUnderWay(item);
  if (underWay) return within(LATE_MS, underWay).catch(() => undefined);
  const sending = deliver(item, localAudio);
  try {
    const record = await within(LATE_MS, sending);
    options.copy?.drop();
    return record;
  } catch (error) {
    if (!recordUnderWay(item)) {
      await enqueue(type, payload, { ...options, id, error: messageOf(error), stopped: stopAfter(verdictOf(error)) });
      return { error, kept: keptInQueue(item) };
    }
  }
  // Other open pages see it from now on: they leave it alone, and whoever deletes it there ends this.
  void withLock(lockOf(id), () => sending).then(rereadList, () => endSending(id));
  await enqueue(type, payload, { ...options, id });
  return undefined;
}
