import { $, showError, toast } from '../../core';
import { offlineQueue } from '../../pipeline';
import { injected } from '../../shell';
import { nativePayload } from './native-upload';
import { isOpen, isRecorderBusy, shellStatus } from './shell-recorder';
import { finishStray, stopStray } from './stray';

const AGAIN_MS = 15_000;

/** What the older of the shell's two objects says. Not every shell has it, and some have nothing to say. */
function olderStatus(): { recording?: boolean; durSec?: number } | null {
  try {
    return JSON.parse(window.AndroidNative?.getCurrentLevel?.() ?? 'null');
  } catch {
    return null;
  }
}

/** The seconds of what the shell records; null for nothing, undefined without an answer. */
async function recordedSeconds(): Promise<number | null | undefined> {
  const older = olderStatus();
  if (older?.recording) return older.durSec ?? 0;
  const status = await shellStatus();
  if (!status && injected()?.getRecordingStatus) return undefined;
  return isOpen(status) ? Math.floor(status?.session?.durationSec ?? 0) : null;
}

/** The shell may still record for a page that is gone. The user decides: finish and send it, or just stop it. */
async function checkForStaleRecording(): Promise<void> {
  const seconds = isRecorderBusy() ? null : await recordedSeconds().catch(() => null);
  if (seconds === null || isRecorderBusy()) return;
  // Another card may take the place of this one, and nobody has decided then.
  checkLater();
  if (seconds === undefined || $('#kxRecErr')) return;
  showError('stale', {
    subOverride: `系统检测到后台还有一段录音在跑（${seconds || '?'}s）。选"继续"会接管这段；"丢弃"会停掉它。`,
    // A recording that was begun meanwhile is none of this card's business.
    onPrimary() {
      if (isRecorderBusy()) return;
      void finishStray(seconds);
      // Its button may be understood otherwise, in the middle of a meeting.
      toast('这一段已结束，正在保存 · 会议还在进行请重新开始录音', 8000);
    },
    onClose: () => void (isRecorderBusy() || leaveStray(seconds).catch(checkLater)),
  });
}

/** Ends it for somebody who doesn't want it: it stays on the device, and only the user sends it. */
export async function leaveStray(seconds: number): Promise<void> {
  const info = await stopStray(seconds);
  if (!info.id) return;
  const { payload, owner } = nativePayload(info.id, info.durationSec, info);
  await offlineQueue.enqueue('native', payload, { owner, error: '没有上传', stopped: 'stopped' });
}

let nextLook = 0;

/** Whoever asks again meanwhile puts nothing off. */
export function checkLater(): void {
  nextLook ||= window.setTimeout(() => {
    nextLook = 0;
    void checkForStaleRecording();
  }, AGAIN_MS);
}

export function installStaleCheck(): void {
  setTimeout(() => void checkForStaleRecording(), 1200);
}
