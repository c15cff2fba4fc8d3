import { activeView, fmtPosition, telemetry, toast } from '../core';
import { messageOf } from '../pipeline';
import type { NativeWarning } from '../shell';
import { captions } from './captions';
import { currentRecording, recordingChanged } from './current';
import { notices } from './notices';
import { labelOf } from './record-row';
import type { RecorderState } from './recorder-state';
import type { RecordingSession } from './session';

// Adjusts clock, captions and warnings when the recorder's state changes. None of this ends the recording.

/** Starts the session's recorder, and applies its changes to the session. */
export function follow(session: RecordingSession): void {
  const { recorder } = session;
  recorder.start({
    changed(state) {
      if (state === 'recording') session.resumeClock();
      else if (state !== 'unknown') session.stopClock();
      // Captions continue once the recorder has confirmed that it records again.
      if (state === 'paused') captions.pause();
      else if (state === 'recording' && !recorder.isChanging) captions.resume();
      showState(session, state);
      recordingChanged();
    },
    refused(wish, error) {
      const isPause = wish === 'paused';
      // The recorder never paused: the clock catches up.
      if (isPause) session.keepClock();
      telemetry(isPause ? 'rec_pause_fail' : 'rec_resume_fail', 'warn', messageOf(error));
      toast(isPause ? '暂停失败，请重试' : '继续录音失败，请重试');
    },
    measured: (seconds, askedAt) => session.correctClock(seconds, askedAt),
  });
}

function showState(session: RecordingSession, state: RecorderState): void {
  if (state === 'unknown') notices.show('kx-unsure', '暂时无法确认是否仍在录音 · 正在重新确认');
  else notices.hide('kx-unsure');
  if (state === 'ended') notices.show('kx-miclost', '⚠ 录音中断，请检查麦克风权限。已录内容仍可点「完成」保存。', 'danger');
  else if (state !== 'unknown') notices.hide('kx-miclost');
  if (state === 'recording') notices.hide('kx-native-warning');
  else if (state === 'paused' && session.recorder.isInterrupted && !notices.has('kx-native-warning')) warn(session, '录音已被系统暂停');
  warnIfStopped(session);
  warnIfHeld(session);
}

/**
 * Warns, on other views too, of a recording that has stopped unasked: the user might notice only after the meeting.
 * Called again when the page is back in front, for a call may have covered the first warning.
 */
export function warnIfStopped(session: RecordingSession): void {
  const { state, isInterrupted } = session.recorder;
  if (currentRecording() === session && (state === 'ended' || (state === 'paused' && isInterrupted))) warnOnOtherViews(session);
}

export function warnOnOtherViews(session: RecordingSession): void {
  if (activeView() !== 'transcript') toast(`${labelOf(session)} · 请回到录音页查看`, 8000);
}

const warn = (session: RecordingSession, message: string) =>
  notices.show('kx-native-warning', `${message} · 已保存至 ${fmtPosition(session.kept.savedSec)}`);

/** The system has muted or unmuted the microphone. Other users of the microphone may report this without a recording. */
export function heldChanged(session: RecordingSession): void {
  if (currentRecording() !== session) return;
  warnIfHeld(session);
  recordingChanged();
}

function warnIfHeld(session: RecordingSession): void {
  if (session.isHeld) {
    notices.show('kx-syspause', '⏸ 录音已被系统暂停（可能来电中）· 结束通话后自动继续');
    telemetry('rec_sys_pause', 'warn', 'track mute');
  } else if (notices.hide('kx-syspause') && session.recorder.state === 'recording') {
    toast('已恢复录音');
  }
}

const LOW_MB = 200;
export const LOW_STORAGE = 'kx-lowdisk';

/** The free part of the web view's storage quota, in bytes: the shell doesn't report free space. Null when it is unknown. */
export async function freeStorage(): Promise<number | null> {
  // Older versions of Safari have no estimate.
  const { quota, usage = 0 } = (await navigator.storage?.estimate?.().catch(() => undefined)) ?? {};
  return quota === undefined ? null : Math.max(0, quota - usage);
}

export async function warnOfLowStorage(): Promise<void> {
  const free = Math.round(((await freeStorage()) ?? Infinity) / 1_048_576);
  if (free < LOW_MB && currentRecording()) notices.show(LOW_STORAGE, `⚠ 存储空间不足（剩约 ${free}MB），长录音可能失败，建议先清理`);
}

/** After these warnings the shell records silence, perhaps until the user resumes. */
const PAUSING = ['AUDIO_FOCUS_LOST', 'AUDIO_ROUTE_CHANGED', 'CAPTURE_SILENCED', 'CAPTURE_FAILED'];

function onNativeWarning(warning: NativeWarning): void {
  // Shells also send null or an empty text.
  const code = warning.code || 'NATIVE_WARNING';
  const message = warning.message || '录音状态发生变化';
  telemetry('native_recording_warning', 'warn', code, { message });
  const session = currentRecording();
  if (!session) return;
  warn(session, message);
  if (PAUSING.includes(code)) session.recorder.warnOfSilence();
}

export function installNativeWarnings(): void {
  addEventListener('kestro-native-warning', ({ detail }) => onNativeWarning(detail ?? {}));
}
