import { emit } from '../../core';
import { within } from '../../net';
import { latestNative, nativeNote, pending } from '../../pipeline';
import { injected } from '../../shell';
import { messageOf } from '../upload';
import { isOpen, isRecorderBusy, longestMergeMs, shellRecorder, shellStatus, stopShell, type FinishedRecording } from './shell-recorder';
import { refuse, sendFinished } from './stopped';

// What the shell still records although no recording runs here: its end was refused, or its page is gone.

/** Its seconds; null for nothing. */
export async function strayLength(): Promise<number | null> {
  if (isRecorderBusy()) return null;
  if (shellRecorder.unended) return shellRecorder.unended.seconds();
  const status = await shellStatus();
  return isOpen(status) ? (status?.session?.durationSec ?? 0) : null;
}

/** Where the shell can't list what it has, it is the latest that the page knows. */
export async function stopStray(seconds: number): Promise<FinishedRecording> {
  const latest = injected()?.listRecoverable ? undefined : latestNative();
  const info = await stopShell(seconds);
  return { ...info, id: info.id || (latest ?? '') };
}

/** Ends it and sends it. */
export async function finishStray(seconds: number): Promise<void> {
  // The notification's button may be pressed twice.
  if (shellRecorder.ending) return;
  const { unended } = shellRecorder;
  // A long meeting takes minutes: nobody may believe that it is gone.
  const nativeId = unended?.capture.nativeId ?? latestNative() ?? '';
  const removePlaceholder = pending.placeholder({ nativeId, owner: nativeNote(nativeId)?.owner });
  try {
    const info = await within(longestMergeMs(seconds), stopStray(seconds), 'native gave no answer');
    await unended?.words;
    if (shellRecorder.unended === unended) shellRecorder.unended = null;
    // It may be a later one, whose start got no answer.
    const isUnended = !unended?.capture.nativeId || unended.capture.nativeId === info.id;
    await sendFinished(info, isUnended ? unended : null);
  } catch (error) {
    refuse('stop-fail', '失败', messageOf(error));
  } finally {
    removePlaceholder();
    emit('offline-changed');
  }
}
