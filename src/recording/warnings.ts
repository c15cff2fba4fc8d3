import { activeView, fmtDur, telemetry, toast } from '../core';
import type { NativeWarning } from '../shell';
import { captions } from './captions';
import { currentRecording, recordingChanged } from './current';
import { notices } from './notices';
import { labelOf } from './record-row';
import type { RecorderState } from './recorder-state';
import type { RecordingSession } from './session';
import { messageOf } from './upload';

// What becomes of the clock, the captions and the lines above them when the recorder does something else. None of it
// ends the recording.

/** Lets a recording that begins follow its recorder. */
export function follow(session: RecordingSession): void {
  const { recorder } = session;
  recorder.start({
    changed(state) {
      if (state === 'recording') session.resumeClock();
      else if (state !== 'unknown') session.stopClock();
      // They go on once the recorder does.
      if (state === 'paused') captions.pause();
      else if (state === 'recording' && !recorder.isChanging) captions.resume();
      tell(session, state);
      recordingChanged();
    },
    refused(wish, error) {
      const isPause = wish === 'paused';
      // It went on recording all the time, and so does its clock.
      if (isPause) session.keepClock();
      telemetry(isPause ? 'rec_pause_fail' : 'rec_resume_fail', 'warn', messageOf(error));
      toast(isPause ? '暂停失败，请重试' : '继续录音失败，请重试');
    },
    measured: (seconds, askedAt) => session.correctClock(seconds, askedAt),
  });
}

function tell(session: RecordingSession, state: RecorderState): void {
  if (state === 'unknown') notices.show('kx-unsure', '暂时无法确认是否仍在录音 · 正在重新确认');
  else notices.hide('kx-unsure');
  if (state === 'ended') notices.show('kx-miclost', '⚠ 录音中断，请检查麦克风权限。已录内容仍可点「完成」保存。', 'danger');
  else if (state !== 'unknown') notices.hide('kx-miclost');
  if (state === 'recording') notices.hide('kx-native-warning');
  else if (state === 'paused' && session.recorder.pausedItself && !notices.has('kx-native-warning')) warn(session, '录音已被系统暂停');
  tellStopped(session);
  tellHeld(session);
}

/**
 * Whoever is busy elsewhere, perhaps with what has taken the microphone, would find out after the meeting that the
 * recording has stopped by itself. To be told again when they come back: a call covers the page.
 */
export function tellStopped(session: RecordingSession): void {
  const { state, pausedItself } = session.recorder;
  if (currentRecording() === session && (state === 'ended' || (state === 'paused' && pausedItself))) tellElsewhere(session);
}

export function tellElsewhere(session: RecordingSession): void {
  if (activeView() !== 'transcript') toast(`${labelOf(session)} · 请回到录音页查看`, 8000);
}

const warn = (session: RecordingSession, message: string) =>
  notices.show('kx-native-warning', `${message} · 已保存至 ${fmtDur(Math.floor(session.kept.savedSec))}`);

/** The system has taken the page's microphone away for a while, or given it back: only who is recorded cares. */
export function heldChanged(session: RecordingSession): void {
  if (currentRecording() !== session) return;
  tellHeld(session);
  recordingChanged();
}

function tellHeld(session: RecordingSession): void {
  if (session.isHeld) {
    notices.show('kx-syspause', '⏸ 录音已被系统暂停（可能来电中）· 结束通话后自动继续');
    telemetry('rec_sys_pause', 'warn', 'track mute');
  } else if (notices.hide('kx-syspause') && session.recorder.state === 'recording') {
    toast('已恢复录音');
  }
}

const LOW_MB = 200;
export const LOW_STORAGE = 'kx-lowdisk';

export async function warnOfLowStorage(): Promise<void> {
  // Older versions of Safari can't tell.
  const { quota, usage = 0 } = (await navigator.storage?.estimate?.().catch(() => undefined)) ?? {};
  if (!quota || !currentRecording()) return;
  const free = Math.round((quota - usage) / 1_048_576);
  if (free < LOW_MB) notices.show(LOW_STORAGE, `⚠ 存储空间不足（剩约 ${free}MB），长录音可能失败，建议先清理`);
}

/** After these the shell hears nothing, perhaps until the user continues. */
const PAUSING = ['AUDIO_FOCUS_LOST', 'AUDIO_ROUTE_CHANGED', 'CAPTURE_SILENCED', 'CAPTURE_FAILED'];

function onNativeWarning({ code = 'NATIVE_WARNING', message = '录音状态发生变化' }: NativeWarning): void {
  telemetry('native_recording_warning', 'warn', code, { message });
  const session = currentRecording();
  if (!session) return;
  warn(session, message);
  if (PAUSING.includes(code)) session.recorder.loseSound();
}

export function installNativeWarnings(): void {
  addEventListener('kestro-native-warning', ({ detail }) => onNativeWarning(detail ?? {}));
}
