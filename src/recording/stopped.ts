import { App, showError, telemetry } from '../core';
import { within } from '../net';
import type { NativeRecordingInfo } from '../shell';
import { longestMergeMs, type NativeCapture } from './native-capture';
import type { PageCapture } from './page-capture';
import type { RecordingSession } from './session';
import { messageOf } from './upload';

// From the recorder's stop to the end of the upload.

/** `words` resolves when the last captions of this recording are in its draft. */
export async function sendPageRecording(session: RecordingSession, capture: PageCapture, words: Promise<void>): Promise<void> {
  try {
    const [sound] = await Promise.all([capture.stop(), words]);
    await App._uploadAudio(sound, session.seconds(), session);
  } catch (error) {
    // The sound is still on disk; the next start takes care of it.
    showError('unknown', { detail: messageOf(error) });
  }
}

export async function sendNativeRecording(session: RecordingSession, capture: NativeCapture, words: Promise<void>): Promise<void> {
  const stopping = capture.stop();
  let info: NativeRecordingInfo;
  try {
    info = await within(longestMergeMs(session.seconds()), stopping, 'native gave no answer');
  } catch (error) {
    // What the shell finishes later, by itself or from its notification, is sent then.
    void stopping.then((late) => sendFinished(session, capture, late), () => undefined);
    return refused('stop-fail', '失败', messageOf(error));
  }
  await words;
  await sendFinished(session, capture, info);
}

async function sendFinished(session: RecordingSession, capture: NativeCapture, info: NativeRecordingInfo): Promise<void> {
  const { durationSec = 0, sizeBytes = 0, peakAbs = 0 } = info;
  if (sizeBytes < 4000 || durationSec < 0.8) {
    return refused('too-short', '录音太短', `时长=${durationSec.toFixed(2)}s  大小=${sizeBytes}B`);
  }
  if (info.isSilent || peakAbs < 500) return refused('silent', '没收到声音');
  await App._uploadNative(String(info.id ?? capture.nativeId), durationSec, info, session);
}

/** The shell keeps such a recording; it is only not sent. */
function refused(kind: 'stop-fail' | 'too-short' | 'silent', reason: string, detail?: string): void {
  telemetry('stop_without_upload', 'warn', reason);
  showError(kind, { detail });
}
