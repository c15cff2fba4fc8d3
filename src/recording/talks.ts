import { activeView, on, viewOf } from '../core';

// A conversation or an interpretation that is open has the microphone.

export const isTalking = () => viewOf(activeView())?.talking ?? false;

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
