import { emit, type Recording } from '../../core';
import { within } from '../../net';
import { pending } from '../minutes/pending-queue';
import { isOwn } from '../owner';
import { rereadList } from '../reread-list';
import type { LocalAudio } from '../types';
import type { ToSend } from './upload-store';
import { closeNote } from './native-recordings';
import { holds, removeSame } from './queued-uploads';
import { longestUploadMs, sendUpload } from './send';
import { whileSending } from './running-uploads';
import { verdictOf } from './verdict';

/** Uploads a recording and follows its record. `localAudio` is called after the upload. */
export function deliver(item: ToSend, localAudio?: () => LocalAudio | null): Promise<Recording> {
  return whileSending(item, (signal) => {
    // Runs for an answer after the time limit too: the recording must not be uploaded again.
    const sent = sendUpload(item, signal).then(async (record) => {
      // The user has deleted it meanwhile. With the next list, it is deleted at the service too.
      if (signal.aborted && !(await holds(item.payload.client_ref))) rereadList();
      else await delivered(item, record, localAudio?.());
      return record;
    });
    if (item.type === 'web') return sent;
    // The shell may have deleted the sound after an upload whose reply was lost: no other try succeeds, but the list has it.
    sent.catch((error) => verdictOf(error) === 'unreachable' && rereadList());
    return within(longestUploadMs(item.payload), sent, 'offline upload timeout');
  });
}

/** Removes the recording from the queue, and follows its record: the user will be notified of the minutes. */
export async function delivered(item: ToSend, record: Recording, localAudio?: LocalAudio | null): Promise<void> {
  const { userId, payload } = item;
  await removeSame(item);
  if ('id' in payload) closeNote(payload.id);
  if (isOwn(userId)) pending.enqueue(record, 'rec', { nativeId: 'id' in payload ? payload.id : '', draft: payload.dft, localAudio });
  // The shell's list has changed too.
  emit('unsent-changed');
}
