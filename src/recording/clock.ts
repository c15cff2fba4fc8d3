/*
 * Repaints whatever shows the running recording, from one shared timer that runs only while there
 * is a recording.
 */
import { on } from '../core';
import { currentRecording } from './current';
import type { RecordingSession } from './session';

const painters: ((session: RecordingSession) => void)[] = [];

/** Calls `paint` each second of a running recording, and whenever the recording changes. */
export function whileRecording(paint: (session: RecordingSession) => void): void {
  painters.push(paint);
}

export function installClock(): void {
  let timer = 0;
  let painted = 0;
  const paintAll = () => {
    const session = currentRecording();
    if (session) for (const paint of painters) paint(session);
  };
  const tick = () => {
    const second = Math.floor(currentRecording()!.seconds());
    // Four ticks a second, but one paint: from 12.6 to 12.85 nothing happens, at 13.1 all painters
    // run.
    if (second !== painted) paintAll();
    painted = second;
  };
  on('recording-changed', ({ recording }) => {
    // Pausing or marking sends this event too; without clearing, each would leave another interval
    // running.
    clearInterval(timer);
    timer = 0;
    if (recording) timer = window.setInterval(tick, 250);
    paintAll();
  });
}
