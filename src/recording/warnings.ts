import { fmtDur, telemetry, toast } from '../core';
import { captions } from './captions';
import { currentRecording, recordingChanged } from './current';
import { notices } from './notices';
import type { RecordingSession } from './session';

// What the recording view says when something threatens the recording. None of it ends the recording.

export function microphoneLost(session: RecordingSession): void {
  session.interrupted = true;
  session.stopClock();
  if (currentRecording() !== session) return;
  notices.hide('kx-syspause');
  notices.show('kx-miclost', '⚠ 录音中断，请检查麦克风权限。已录内容仍可点「完成」保存。', 'danger');
  recordingChanged();
}

export function heldBySystem(held: boolean): void {
  const session = currentRecording();
  if (!session || session.interrupted) return;
  if (held) {
    notices.show('kx-syspause', '⏸ 录音已被系统暂停（可能来电中）· 结束通话后自动继续');
    telemetry('rec_sys_pause', 'warn', 'track mute');
  } else if (notices.hide('kx-syspause')) {
    toast('已恢复录音');
  }
}

const LOW_MB = 200;

export async function warnOfLowStorage(): Promise<void> {
  // Older versions of Safari can't tell.
  const { quota, usage = 0 } = (await navigator.storage?.estimate?.().catch(() => undefined)) ?? {};
  if (!quota || !currentRecording()) return;
  const free = Math.round((quota - usage) / 1_048_576);
  if (free < LOW_MB) notices.show('kx-lowdisk', `⚠ 存储空间不足（剩约 ${free}MB），长录音可能失败，建议先清理`);
}

interface NativeWarning {
  code?: string;
  message?: string;
}

/** After these the shell hears nothing until the user continues. */
const PAUSING = ['AUDIO_FOCUS_LOST', 'AUDIO_ROUTE_CHANGED', 'CAPTURE_SILENCED', 'CAPTURE_FAILED'];

/** The shell has paused by itself; the user continues. */
export function pausedBySystem(session: RecordingSession): void {
  if (session.paused) return;
  session.paused = session.wantsPause = true;
  session.stopClock();
  captions.pause();
  recordingChanged();
}

/** It goes on by itself, after a call perhaps: nobody may believe that they aren't heard. */
export function resumedBySystem(session: RecordingSession): void {
  if (!session.paused) return;
  session.paused = session.wantsPause = false;
  session.resumeClock();
  captions.resume();
  recordingChanged();
}

function onNativeWarning({ code = 'NATIVE_WARNING', message = '录音状态发生变化' }: NativeWarning): void {
  telemetry('native_recording_warning', 'warn', code, { message });
  const session = currentRecording();
  if (!session) return;
  if (PAUSING.includes(code)) pausedBySystem(session);
  notices.show('kx-native-warning', `${message} · 已保存至 ${fmtDur(Math.floor(session.seconds()))}`);
}

export function installNativeWarnings(): void {
  addEventListener('kestro-native-warning', (event) => onNativeWarning((event as CustomEvent<NativeWarning | null>).detail ?? {}));
}
