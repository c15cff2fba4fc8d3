import { App, kxConfirmDialog, toast } from '../../core';
import { endSound } from '../../core/media';
import { isOwn, recordingOwner } from '../../pipeline';
import { sayAtRest } from '../record-row';
import { whenNobodyTalks } from '../talks';
import { NativeCapture } from './native-capture';
import { shellRecorder } from './shell-recorder';
import { finishStray, strayLength } from './stray';

// A shell that still saves the last recording, or records what it was to end, refuses the next one: that begins as soon
// as it can.

/** Null when whoever wanted it has signed out before it could begin, or no longer wants it. */
export async function openNative(): Promise<NativeCapture | null> {
  const owner = recordingOwner();
  for (let hasEnded = false; ; hasEnded = true) {
    // It must not begin with the sound of an old one.
    endSound();
    try {
      return await NativeCapture.open();
    } catch (error) {
      // Its upload may take an hour: only the recorder is waited for.
      const stray = await strayLength();
      if (stray !== null && !hasEnded) void finishStray(stray);
      const { ending } = shellRecorder;
      if (!ending) throw error;
      if (!(await isStillWantedAfter(ending)) || !isOwn(owner)) return null;
    }
  }
}

/** Ends the wait; null while nothing waits. */
let giveUp: (() => void) | null = null;

async function isStillWantedAfter(ending: Promise<void>): Promise<boolean> {
  const stopSaying = sayAtRest('上一段录音正在保存 · 稍后自动开始');
  const isWanted = await new Promise<boolean>((resolve) => {
    giveUp = () => resolve(false);
    void ending.then(whenNobodyTalks).then(() => resolve(true));
  });
  giveUp = null;
  stopSaying();
  return isWanted;
}

/** Another tap may be mere impatience, and the meeting would be lost. */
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
