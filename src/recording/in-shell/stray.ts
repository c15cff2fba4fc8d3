import { emit } from '../../core';
import { within } from '../../net';
import { latestNative, nativeNote, pending } from '../../pipeline';
import { injected } from '../../shell';
import { messageOf } from '../upload';
import { isOpen, isRecorderBusy, longestMergeMs, Nameless, shellRecorder, shellStatus, stopShell } from './shell-recorder';
import { lookLater, refuse, sendFinished } from './stopped';

// What the shell still records although no recording runs here: its end was refused, or its page is gone.

/** Its seconds; null for nothing. */
export async function strayLength(): Promise<number | null> {
  if (isRecorderBusy()) return null;
  if (shellRecorder.unended) return shellRecorder.unended.seconds();
  const status = await shellStatus();
  return isOpen(status) ? (status?.session?.durationSec ?? 0) : null;
}

/** Ends it and sends it. */
export async function finishStray(seconds: number): Promise<void> {
  // The notification's button may be pressed twice.
  if (shellRecorder.ending) return;
  const { unended } = shellRecorder;
  // A long meeting takes minutes: nobody may believe that it is gone.
  const nativeId = unended?.capture.nativeId ?? latestNative() ?? '';
  const removePlaceholder = pending.placeholder({ nativeId, owner: nativeNote(nativeId)?.owner });
  // It may be a later one, whose start got no answer: sent under the name or the key of another, it would never arrive.
  const guess = injected()?.listRecoverable ? undefined : nativeId;
  const forget = () => shellRecorder.unended === unended && (shellRecorder.unended = null);
  try {
    const info = await within(longestMergeMs(seconds), stopShell(seconds, guess), 'native gave no answer');
    await unended?.words;
    forget();
    const isUnended = !unended?.capture.nativeId || unended.capture.nativeId === info.id;
    await sendFinished(info, isUnended ? unended : null);
  } catch (error) {
    if (!(error instanceof Nameless)) return refuse('stop-fail', '失败', messageOf(error));
    forget();
    // The shell's list tells which one it was.
    lookLater();
  } finally {
    removePlaceholder();
    emit('offline-changed');
  }
}
