import { activeView, on, viewOf } from '../core';
import { isRecorderBusy } from './in-shell/shell-recorder';

// An open conversation or interpretation uses the microphone.

const isTalking = () => viewOf(activeView())?.talking ?? false;

/** Finishing old recordings is heavy work for a phone: it waits while sound is captured or being saved. */
export const isCapturing = () => isRecorderBusy() || isTalking();

export function whenTalkEnds(): Promise<void> {
  return new Promise((resolve) => {
    const check = () => {
      if (isTalking()) return;
      off();
      resolve();
    };
    const off = on('view-entered', check);
    check();
  });
}
