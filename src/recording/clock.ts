import { on } from '../core';
import { currentRecording } from './current';
import type { RecordingSession } from './session';

const painters: ((session: RecordingSession) => void)[] = [];

/** Called several times a second while a recording runs, and whenever it changes. */
export function whileRecording(paint: (session: RecordingSession) => void): void {
  painters.push(paint);
}

export function installClock(): void {
  let timer = 0;
  const tick = () => {
    const session = currentRecording();
    if (session) for (const paint of painters) paint(session);
  };
  on('recording-changed', ({ recording }) => {
    clearInterval(timer);
    timer = 0;
    if (recording) timer = window.setInterval(tick, 250);
    tick();
  });
}
