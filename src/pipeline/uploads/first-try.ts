import type { Recording } from '../../core';
import { within } from '../../net';
import { withLock } from '../../net/lock';
import { rereadList } from '../reread-list';
import type { LocalAudio, NativeUploadPayload, WebUploadPayload } from '../types';
import { deliver } from './deliver';
import type { Kept } from './kept';
import { newId, type ToSend } from './upload-store';
import { enqueue, keptInQueue, type EnqueueUpload } from './queued-uploads';
import { messageOf, stopAfter, verdictOf } from './verdict';
import { endSending, LATE_MS, lockOf, runningUpload } from './running-uploads';

/** Loaded after the first screen: see `startSending`. */
export const sender = () => import('./send-queued');

export interface SendOptions extends Pick<EnqueueUpload, 'owner' | 'copy' | 'whenSafe'> {
  /** Called after the upload. */
  localAudio?(): LocalAudio | null;
}

/** The error of a recording that waits in the queue now. */
export interface Unsent {
  error: unknown;
  kept: Kept;
}

/**
 * Uploads a recording that has just ended, beside any other upload. The queue stores it only after a failure or a long wait,
 * for its recorder still has the sound. Undefined when the upload goes on in the background, with a row in the list.
 */
export async function sendRecording(
  type: 'web' | 'native',
  payload: WebUploadPayload | NativeUploadPayload,
  { localAudio, ...options }: SendOptions,
): Promise<Recording | Unsent | undefined> {
  const item = { id: newId(), type, payload, userId: options.owner } as ToSend;
  const { id } = item;
  const underWay = runningUpload(item);
  if (underWay) return within(LATE_MS, underWay).catch(() => undefined);
  const sending = deliver(item, localAudio);
  try {
    const record = await within(LATE_MS, sending);
    options.copy?.drop();
    return record;
  } catch (error) {
    if (!runningUpload(item)) {
      await enqueue(type, payload, { ...options, id, error: messageOf(error), stopped: stopAfter(verdictOf(error)) });
      return { error, kept: keptInQueue(item) };
    }
  }
  // Other open pages list the recording from now on. The lock keeps them from uploading it; deleting it there ends this upload.
  const ended = sending.then(rereadList, async (error) => (await sender()).noteFailure(item, error));
  void withLock(lockOf(id), () => ended).catch(() => endSending(id));
  await enqueue(type, payload, { ...options, id });
  return undefined;
}
