import { App, kxConfirmDialog, toast } from '../core';
import { sayAtRest } from './record-row';
import { whenNobodyTalks } from './talks';

// A recording that can't begin yet, as the shell still saves the last one.

/** Ends the wait; null while nothing waits. */
let giveUp: (() => void) | null = null;

/** False when the user no longer wants to record. */
export async function whenRecorderIsFree(ending: Promise<void>): Promise<boolean> {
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
