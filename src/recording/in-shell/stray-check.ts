import { $, emit, showError, toast } from '../../core';
import { uploadQueue } from '../../pipeline';
import { android, injected } from '../../shell';
import { AFTERWARDS, holdKeepAlive } from '../../shell/keep-alive';
import { nativePayload } from './native-upload';
import { isOpen, isRecorderBusy, shellStatus } from './shell-recorder';
import { finishStray, stopStray } from './stray';

const RECHECK_MS = 15_000;

/** The status of the shell's older interface, which not every shell has. */
function olderStatus(): { recording?: boolean; durSec?: number } | null {
  try {
    return JSON.parse(android.now('getCurrentLevel') ?? 'null');
  } catch {
    return null;
  }
}

/** The length of the shell's running recording; null for none, undefined without an answer. */
async function recordedSeconds(): Promise<number | null | undefined> {
  const older = olderStatus();
  if (older?.recording) return older.durSec ?? 0;
  const status = await shellStatus();
  if (!status && injected.has('getRecordingStatus')) return undefined;
  return isOpen(status) ? Math.floor(status?.session?.durationSec ?? 0) : null;
}

/** The shell may still be recording for an ended page. The user decides whether to upload that recording or only stop it. */
async function checkForStray(): Promise<void> {
  const seconds = isRecorderBusy() ? null : await recordedSeconds().catch(() => null);
  if (seconds === null || isRecorderBusy()) return;
  // Another card may replace this one before the user has decided: check again later.
  checkLater();
  if (seconds === undefined || $('#kxRecErr')) return;
  showError('stale', {
    subOverride: `系统检测到后台还有一段录音在跑（${seconds || '?'}s）。选"继续"会接管这段；"丢弃"会停掉它。`,
    // The card doesn't apply to a recording that has started since.
    onPrimary() {
      if (isRecorderBusy()) return;
      void finishStray(seconds);
      // During a meeting, the user may expect the button to continue the recording.
      toast('这一段已结束，正在保存 · 会议还在进行请重新开始录音', 8000);
    },
    onClose: () => void (isRecorderBusy() || leaveStray(seconds).catch(checkLater)),
  });
}

/** Ends a stray recording that the user doesn't want. The sound stays on the device, and only the user can upload it. */
export async function leaveStray(seconds: number): Promise<void> {
  const info = await stopStray(seconds).finally(holdKeepAlive(AFTERWARDS));
  if (!info.id) return emit('unsent-changed');
  const { payload, owner } = nativePayload(info.id, info.durationSec, info);
  await uploadQueue.enqueue('native', payload, { owner, error: '没有上传', stopped: 'stopped' });
}

let nextCheck = 0;

/** Schedules one check; further calls don't postpone it. */
export function checkLater(): void {
  nextCheck ||= window.setTimeout(() => {
    nextCheck = 0;
    void checkForStray();
  }, RECHECK_MS);
}

export function installStrayCheck(): void {
  setTimeout(() => void checkForStray(), 1200);
}
