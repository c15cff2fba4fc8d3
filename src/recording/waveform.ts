import { activeView } from '../core';
import { currentRecording } from './current';
import type { RecordingSession } from './session';

const STEP = 5;
const BAR = 3;
const SAMPLE_MS = 60;

let drawing = false;
let levels: { height: number; mark: boolean }[] = [];
let of: RecordingSession | null = null;
let marks = 0;

/** Lets the sound of the last seconds run through the canvas from right to left, for as long as it is in view and the recording goes on. */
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
    if (session !== of) [levels, of, marks] = [[], session, session.marks.length];
    const { isRunning } = session;
    // What stands still is drawn once more.
    drawing = isRunning;
    // A frame only when there is something new: over a long meeting the others would cost battery for nothing.
    if (isRunning) setTimeout(() => requestAnimationFrame(frame), SAMPLE_MS);

    const width = canvas.clientWidth;
    const height = canvas.clientHeight;
    const room = Math.floor(width / STEP);
    if (isRunning) {
      levels.push({ height: Math.sqrt(Math.min(1, session.capture.level() ?? 0)), mark: session.marks.length > marks });
      marks = session.marks.length;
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
