import { expect, test } from 'vitest';
import { installDurationRepair } from './recorded-duration';

test('a player of a streamed recording learns its length and stays where it was', async () => {
  installDurationRepair();
  const context = new AudioContext();
  const tone = context.createOscillator();
  const target = context.createMediaStreamDestination();
  tone.connect(target);
  tone.start();
  const recorder = new MediaRecorder(target.stream);
  const slices: Blob[] = [];
  recorder.ondataavailable = ({ data }) => slices.push(data);
  recorder.start(100);
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await new Promise((resolve) => {
    recorder.onstop = resolve;
    recorder.stop();
  });
  await context.close();

  const player = document.body.appendChild(document.createElement('audio'));
  player.src = URL.createObjectURL(new Blob(slices, { type: recorder.mimeType }));
  await expect.poll(() => player.duration).toSatisfy((seconds) => seconds > 0.5 && seconds < 2);
  await expect.poll(() => player.currentTime).toBe(0);
});
