import { activeView } from '../core';
import { currentRecording } from './current';
import type { RecordingSession } from './session';

const STEP = 5;
const BAR = 3;
const SAMPLE_MS = 60;

let drawing = false;
let levels: { height: number; mark: boolean }[] = [];
let drawnSession: RecordingSession | null = null;
let drawnMarks = 0;

/** Draws the level of the last seconds, moving from right to left, while the recording runs and its view is open. */
export function drawWaveform(canvas: HTMLCanvasElement): void {
  if (drawing) return;
  drawing = true;
  const style = getComputedStyle(canvas);
  const [quiet, live, marked] = ['--line', '--record', '--accent'].map((name) => style.getPropertyValue(name));

  const frame = () => {
    const session = currentRecording();
    if (!session || activeView() !== 'transcript') {
      drawing = false;
      return;
    }
    if (session !== drawnSession) [levels, drawnSession, drawnMarks] = [[], session, session.marks.length];
    const { isRunning } = session;
    // A paused recording is drawn once more, in the quiet colour.
    drawing = isRunning;
    // One frame for each sample: at the full frame rate, a long meeting would drain the battery.
    if (isRunning) setTimeout(() => requestAnimationFrame(frame), SAMPLE_MS);

    const width = canvas.clientWidth;
    const height = canvas.clientHeight;
    const room = Math.floor(width / STEP);
    if (isRunning) {
      levels.push({ height: Math.sqrt(Math.min(1, session.capture.level() ?? 0)), mark: session.marks.length > drawnMarks });
      drawnMarks = session.marks.length;
      levels.splice(0, levels.length - room);
    }

    const ratio = devicePixelRatio;
    canvas.width = width * ratio;
    canvas.height = height * ratio;
    const context = canvas.getContext('2d')!;
    context.scale(ratio, ratio);
    for (let bar = 0; bar < room; bar++) {
      const level = levels[levels.length - room + bar];
      const tall = Math.max(BAR, (level?.height ?? 0) * height);
      context.fillStyle = (level?.mark ? marked : level && isRunning ? live : quiet)!;
      context.beginPath();
      context.roundRect(bar * STEP, (height - (level?.mark ? height : tall)) / 2, BAR, level?.mark ? height : tall, BAR / 2);
      context.fill();
    }
  };
  requestAnimationFrame(frame);
}
