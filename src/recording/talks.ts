import { activeView, on, viewOf } from '../core';
import { isRecorderBusy } from './in-shell/shell-recorder';

// A conversation or an interpretation that is open has the microphone.

const isTalking = () => viewOf(activeView())?.talking ?? false;

/** Merging is heavy for a phone; nothing that is being captured, or just saved, may suffer from it. */
export const isCapturing = () => isRecorderBusy() || isTalking();

export function whenNobodyTalks(): Promise<void> {
  return new Promise((resolve) => {
    const look = () => {
      if (isTalking()) return;
      off();
      resolve();
    };
    const off = on('view-entered', look);
    look();
  });
}
