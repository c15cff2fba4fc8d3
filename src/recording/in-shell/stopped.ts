import { App, showError, telemetry } from '../../core';
import { within } from '../../net';
import { claimNative, discardNative, messageOf, pending, SHELL_MINIMUM, uploadQueue } from '../../pipeline';
import type { RecordingSession } from '../session';
import type { Origin } from '../upload';
import { nativePayload } from './native-upload';
import { isRecorderOpen, longestMergeMs, shellRecorder, shellStatus, stopShell, type FinishedRecording } from './shell-recorder';

// Ends and uploads a recording made by the shell.

export async function sendNativeRecording(session: RecordingSession): Promise<void> {
  // When it has refused the end before, a later recording may run by now, whose start got no answer: the shell names it.
  const nativeId = session === shellRecorder.unended ? '' : session.capture.nativeId;
  const stopping = stopShell(session.seconds(), nativeId);
  let info: FinishedRecording;
  try {
    info = await within(longestMergeMs(session.seconds()), stopping, 'native gave no answer');
  } catch (error) {
    // The import in `sendEnded` may fail on a bad connection.
    if (await sendEnded(session).catch(() => false)) return;
    // A recording that has started since uses the recorder: the old one must have ended.
    if (!App.recording) shellRecorder.unended = session;
    // The shell may still finish the recording later: it is uploaded then.
    const placeholderOf = (id: string) => pending.placeholder({ nativeId: id, owner: session.owner });
    void stopping.then((late) => sendFinished(late, session).finally(placeholderOf(late.id)), () => undefined);
    await keepUnfinished(session);
    return refuse('stop-fail', '失败', messageOf(error));
  }
  await session.captionsEnded;
  await sendFinished(info, session);
}

/** For a recorder that had stopped unasked, or whose answer was lost. False when the shell doesn't have the recording yet. */
async function sendEnded(session: RecordingSession): Promise<boolean> {
  const status = await shellStatus();
  if (isRecorderOpen(status)) return false;
  const { recoverEnded } = await import('./shell-recovery');
  await session.captionsEnded;
  // Without a clear answer the recorder may still run.
  return recoverEnded(session, status?.recording === false);
}

/** Queues the recording: it has a row in the list, and the queue asks the shell for it until it is finished. */
async function keepUnfinished(session: RecordingSession): Promise<void> {
  const { nativeId } = session.capture;
  if (!nativeId) return;
  const { payload, owner } = nativePayload(nativeId, session.seconds(), {}, session);
  await uploadQueue.enqueue('native', { ...payload, unfinished: true }, { owner, error: '还没有保存完' });
}

/** A recording is only deleted as a mis-tap when the session's clock is as short as the shell's report, which may be wrong. */
const MISTAP_SEC = 2;

/** Uploads a recording that the shell has finished. */
async function sendFinished(info: FinishedRecording, session: RecordingSession): Promise<void> {
  if (shellRecorder.unended === session) shellRecorder.unended = null;
  // Missing measurements count as good ones.
  const { id, durationSec, sizeBytes = Infinity, peakAbs = Infinity } = info;
  const isShort = sizeBytes < SHELL_MINIMUM.bytes || durationSec < SHELL_MINIMUM.seconds;
  const isSilent = info.isSilent || peakAbs < SHELL_MINIMUM.peak;
  const origin = originOf(id, session);
  if (!id || origin !== session) {
    // Without a note, the list would ask whose recording it is. Another key would upload one that has a note twice.
    if (id) claimNative(id, session);
    if (id && !isShort && !isSilent) await App._uploadNative(id, durationSec, info, origin);
    // The shell still has the session's own recording, which the recovery finds in its list.
    return recoverLater();
  }
  if (isShort) {
    // A mis-tap would stay in the list as an upload that always fails.
    if (session.seconds() < MISTAP_SEC) await discardNative(id);
    return refuse('too-short', '录音太短', `时长=${durationSec.toFixed(2)}s  大小=${sizeBytes}B`);
  }
  if (isSilent) return refuse('silent', '没收到声音');
  await App._uploadNative(id, durationSec, info, session);
}

/**
 * The session's data for the recording that the shell has ended. The shell may have gone on under another id, or have ended a
 * later recording: under the same key, the service would take the two for one.
 */
export const originOf = (id: string, session: RecordingSession): Partial<Origin> =>
  ['', id].includes(session.capture.nativeId) ? session : { owner: session.owner };

export const recoverLater = () => void import('./shell-recovery').then(({ recoverLater }) => recoverLater());

/** Tells the user why a recording wasn't uploaded. The shell keeps it. */
export function refuse(kind: 'stop-fail' | 'too-short' | 'silent', reason: string, detail?: string): void {
  if (kind === 'stop-fail') recoverLater();
  telemetry('stop_without_upload', 'warn', reason);
  showError(kind, { detail });
}
