import { App, showError, telemetry } from '../core';
import type { NativeRecordingInfo } from '../shell';
import type { NativeCapture } from './native-capture';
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
    session.unsent = true;
    showError('unknown', { detail: messageOf(error) });
  }
  // What is safe nowhere else stays on disk; the next start takes care of it.
  await (session.unsent ? capture.leave() : capture.forget());
}

export async function sendNativeRecording(session: RecordingSession, capture: NativeCapture, words: Promise<void>): Promise<void> {
  let info: NativeRecordingInfo;
  try {
    [info] = await Promise.all([capture.stop(), words]);
  } catch (error) {
    return refused('stop-fail', '失败', messageOf(error));
  }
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
