import { emit } from '../../core';
import { within } from '../../net';
import { isOwnerless, latestNative, messageOf, nativeNote, pending } from '../../pipeline';
import { injected } from '../../shell';
import { AFTERWARDS, holdKeepAlive } from '../../shell/keep-alive';
import { isOpen, isRecorderBusy, longestMergeMs, shellRecorder, shellStatus, stopShell, type FinishedRecording } from './shell-recorder';
import { refuse, sendFinished } from './stopped';

// A stray recording runs in the shell without a session in this page: the shell has refused its end, or its page has ended.

/** The length of the stray recording; null for none. */
export async function strayLength(): Promise<number | null> {
  if (isRecorderBusy()) return null;
  if (shellRecorder.unended) return shellRecorder.unended.seconds();
  const status = await shellStatus();
  return isOpen(status) ? (status?.session?.durationSec ?? 0) : null;
}

/**
 * Ends the stray recording. When the shell neither names nor lists it, it is taken for the latest one with a note. One
 * without an owner gets no id, and so no upload: it may be another user's, and its row in the list asks.
 */
export async function stopStray(seconds: number): Promise<FinishedRecording> {
  const { unended } = shellRecorder;
  const latest = latestNative();
  const info = await stopShell(seconds);
  if (!injected.has('listRecoverable')) return { ...info, id: info.id || (latest ?? '') };
  return unended || !isOwnerless(info.id) ? info : { ...info, id: '' };
}

/** Ends and uploads the stray recording. */
export async function finishStray(seconds: number): Promise<void> {
  // The button in the notification may be pressed twice.
  if (shellRecorder.ending) return;
  const { unended } = shellRecorder;
  // Merging a long meeting takes minutes: a row shows it until then.
  const nativeId = unended?.capture.nativeId ?? latestNative() ?? '';
  const removePlaceholder = pending.placeholder({ nativeId, owner: nativeNote(nativeId)?.owner });
  // The ended page has left its notification of a running recording.
  const release = holdKeepAlive(AFTERWARDS);
  try {
    const info = await within(longestMergeMs(seconds), stopStray(seconds), 'native gave no answer');
    await unended?.captionsEnded;
    if (shellRecorder.unended === unended) shellRecorder.unended = null;
    // The shell may have ended a later recording, whose start got no answer.
    const isUnended = !unended?.capture.nativeId || unended.capture.nativeId === info.id;
    await sendFinished(info, isUnended ? unended : null);
  } catch (error) {
    refuse('stop-fail', '失败', messageOf(error));
  } finally {
    removePlaceholder();
    release();
    emit('unsent-changed');
  }
}
