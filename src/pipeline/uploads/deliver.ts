import { emit, type Recording } from '../../core';
import { within } from '../../net';
import { pending } from '../minutes/pending-queue';
import { isOwn } from '../owner';
import type { LocalAudio } from '../types';
import type { ToSend } from './offline-store';
import { removeSame } from './queued-uploads';
import { longestUploadMs, sendUpload } from './send';
import { whileSending } from './under-way';

/** `localAudio` is made once the service has the recording. */
export function deliver(item: ToSend, localAudio?: () => LocalAudio | null): Promise<Recording> {
  return whileSending(item, (signal) => {
    // Also when the answer comes after the limit: the recording must not be sent again then.
    const sent = sendUpload(item, signal).then(async (record) => {
      await delivered(item, record, localAudio?.());
      return record;
    });
    return item.type === 'native' ? within(longestUploadMs(item.payload), sent, 'offline upload timeout') : sent;
  });
}

/** The user was promised to hear of it. */
export async function delivered(item: ToSend, record: Recording, localAudio?: LocalAudio | null): Promise<void> {
  const { userId, payload } = item;
  await removeSame(item);
  if (isOwn(userId)) pending.enqueue(record, 'rec', { nativeId: 'id' in payload ? payload.id : '', draft: payload.dft, localAudio });
  // The shell no longer lists it.
  emit('offline-changed');
}
