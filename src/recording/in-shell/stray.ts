import { emit } from '../../core';
import { newKey } from '../../net';
import { messageOf, nativeNote, recoverableRecordings, unendedNative, UNKNOWN, unnotedOwner } from '../../pipeline';
import { AFTERWARDS, holdKeepAlive } from '../../shell/keep-alive';
import { save } from '../save';
import { RecordingSession } from '../session';
import { NativeCapture, newestRunning } from './native-capture';
import { recordedSeconds } from './recorded-seconds';
import { isRecorderBusy, shellRecorder, stopShell, type FinishedRecording } from './shell-recorder';
import { recoverLater, refuse } from './stopped';

// A stray recording runs in the shell without a session in this page: the shell has refused its end, or its page has ended.

/** The id of the stray recording; "" when it is unknown. Some shells don't list a running one. */
async function strayId(): Promise<string> {
  const items = await recoverableRecordings();
  const latest = unendedNative();
  const state = items.find(({ id }) => id === latest)?.state;
  return (state !== 'recording' && newestRunning(items)) || (state === 'ready' ? '' : latest);
}

/**
 * The session of the recording whose end was refused, or a new one for that of an ended page, with the key, owner and marks
 * that this page has noted. Null when there is no stray recording, undefined when the shell doesn't answer.
 */
export async function strayRecording(): Promise<RecordingSession | null | undefined> {
  if (isRecorderBusy()) return null;
  if (shellRecorder.unended) return shellRecorder.unended;
  const seconds = await recordedSeconds();
  if (typeof seconds !== 'number') return seconds;
  const id = await strayId();
  // This page may have started a recording meanwhile.
  if (isRecorderBusy()) return null;
  const note = nativeNote(id);
  const { clientRef, marks = [], liveText = '' } = note ?? { clientRef: newKey() };
  // Without a note of its own, it continues the last one: the shell may have gone on under another id.
  const { owner } = note ?? nativeNote(unendedNative()) ?? { owner: unnotedOwner() };
  const session = new RecordingSession(new NativeCapture(id), clientRef, owner, [...marks]);
  session.liveText = liveText;
  session.setClock(seconds);
  return session;
}

/** The last page or the system may have paused it. A recorder that isn't paused refuses this, and so does one during a call. */
export function resume({ capture, recorder }: RecordingSession): void {
  void capture.resume().catch(() => undefined).then(() => recorder.check());
}

/** Ends a stray recording in the shell. The ended page has left its notification of a running recording. */
export function stopStray(stray: RecordingSession): Promise<FinishedRecording> {
  return stopShell(stray.seconds(), stray.capture.nativeId).finally(holdKeepAlive(AFTERWARDS));
}

/** Ends a stray recording and uploads it to its owner. One without a known owner gets a row that asks. */
export async function endStray(stray: RecordingSession): Promise<void> {
  if (stray.owner !== UNKNOWN) return save(stray);
  try {
    await stopStray(stray);
    recoverLater();
  } catch (error) {
    refuse('stop-fail', '失败', messageOf(error));
  }
  emit('unsent-changed');
}
