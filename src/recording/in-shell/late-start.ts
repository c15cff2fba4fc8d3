import { App, kxConfirmDialog, toast } from '../../core';
import { endSound } from '../../core/media';
import { isOwn, recordingOwner } from '../../pipeline';
import { setIdleLabel } from '../record-row';
import { whenTalkEnds } from '../talks';
import { NativeCapture } from './native-capture';
import { shellRecorder } from './shell-recorder';
import { finishStray, strayLength } from './stray';

// While the shell is saving the last recording, or hasn't ended it, it refuses a new one. The new recording then starts
// as soon as the shell is free.

/** Null when the user has signed out or given up before the recording could start. */
export async function openNative(): Promise<NativeCapture | null> {
  const owner = recordingOwner();
  for (let hasEnded = false; ; hasEnded = true) {
    // The new recording must not contain the playback of an old one.
    endSound();
    try {
      return await NativeCapture.open();
    } catch (error) {
      // Not awaited: the upload of the old recording may take an hour, and only its end matters here.
      const stray = await strayLength();
      if (stray !== null && !hasEnded) void finishStray(stray);
      const { ending } = shellRecorder;
      if (!ending) throw error;
      if (!(await isStillWantedAfter(ending)) || !isOwn(owner)) return null;
    }
  }
}

/** Cancels the waiting start; null for none. */
let giveUp: (() => void) | null = null;

async function isStillWantedAfter(ending: Promise<void>): Promise<boolean> {
  const restoreLabel = setIdleLabel('上一段录音正在保存 · 稍后自动开始');
  const isWanted = await new Promise<boolean>((resolve) => {
    giveUp = () => resolve(false);
    void ending.then(whenTalkEnds).then(() => resolve(true));
  });
  giveUp = null;
  restoreLabel();
  return isWanted;
}

/** Asks before a second tap cancels the waiting start: an impatient tap must not cost the meeting. */
export function askToGiveUp(): void {
  if (!giveUp) return;
  kxConfirmDialog({
    title: '取消这次录音？',
    body: '上一段录音保存好后，新的录音会自动开始。',
    okLabel: '不录了',
    cancelLabel: '继续等待',
    onOk: () => {
      if (giveUp) giveUp();
      else if (App.recording) toast('录音已经开始');
    },
  });
}
