import { App, showError, telemetry } from '../../core';
import { within } from '../../net';
import { discardNative, offlineQueue, pending } from '../../pipeline';
import type { RecordingSession } from '../session';
import { messageOf } from '../upload';
import { nativePayload } from './native-upload';
import { isOpen, longestMergeMs, shellRecorder, shellStatus, stopShell, type FinishedRecording } from './shell-recorder';

// From the recorder's stop to the end of the upload.

export async function sendNativeRecording(session: RecordingSession): Promise<void> {
  const stopping = stopShell(session.seconds(), session.capture.nativeId);
  let info: FinishedRecording;
  try {
    info = await within(longestMergeMs(session.seconds()), stopping, 'native gave no answer');
  } catch (error) {
    // On a bad line its code may not come.
    if (await sendEnded(session).catch(() => false)) return;
    // One that has begun since has the recorder.
    if (!App.recording) shellRecorder.unended = session;
    // What the shell finishes later, by itself or from its notification, is sent then.
    void stopping.then((late) => sendFinished(late, session).finally(pending.placeholder({ nativeId: late.id, owner: session.owner })), () => undefined);
    await keepUnfinished(session);
    return refuse('stop-fail', '失败', messageOf(error));
  }
  await session.words;
  await sendFinished(info, session);
}

/** The recorder had ended by itself, or its answer got lost. The shell keeps it like those of an ended page; false when it gives nothing yet. */
async function sendEnded(session: RecordingSession): Promise<boolean> {
  const status = await shellStatus();
  if (isOpen(status)) return false;
  const { recoverEnded } = await import('./shell-recovery');
  await session.words;
  // Without an answer it may still run: then only a finished one is taken.
  return recoverEnded(session, status?.recording === false);
}

/** Its row stays until the shell has given it, and the queue goes on asking. */
async function keepUnfinished(session: RecordingSession): Promise<void> {
  const { nativeId } = session.capture;
  if (!nativeId) return;
  const { payload, owner } = nativePayload(nativeId, session.seconds(), {}, session);
  await offlineQueue.enqueue('native', { ...payload, unfinished: true }, { owner, error: '还没有保存完' });
}

/** Both the recorder and the clock here must say that there is nothing: a wrong report must not cost a meeting. */
const MISTAP_SEC = 2;

/** Sends what the shell has made a file of; `session` is null when the page doesn't know it. */
export async function sendFinished(info: FinishedRecording, session: RecordingSession | null): Promise<void> {
  if (shellRecorder.unended === session) shellRecorder.unended = null;
  // Its list may tell later which one it was.
  if (!info.id) return lookLater();
  // What wasn't measured speaks against nothing.
  const { id, durationSec, sizeBytes = Infinity, peakAbs = Infinity } = info;
  if (sizeBytes < 4000 || durationSec < 0.8) {
    // It would stay in the list as a failure that no retry mends.
    if (session && session.seconds() < MISTAP_SEC) await discardNative(id);
    return refuse('too-short', '录音太短', `时长=${durationSec.toFixed(2)}s  大小=${sizeBytes}B`);
  }
  if (info.isSilent || peakAbs < 500) return refuse('silent', '没收到声音');
  await App._uploadNative(id, durationSec, info, session ?? undefined);
}

const lookLater = () => void import('./shell-recovery').then(({ recoverLater }) => recoverLater());

/** The shell keeps such a recording; it is only not sent. One that it didn't give may be had a little later. */
export function refuse(kind: 'stop-fail' | 'too-short' | 'silent', reason: string, detail?: string): void {
  if (kind === 'stop-fail') lookLater();
  telemetry('stop_without_upload', 'warn', reason);
  showError(kind, { detail });
}
