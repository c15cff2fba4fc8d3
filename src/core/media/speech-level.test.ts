/*
 * Feeds `SpeechLevel` with computed tones, frame by frame, to check when it reports a noise gate
 * and how it amplifies raw sound.
 */
import { expect, test, vi } from 'vitest';
import { SpeechLevel } from './speech-level';

/** Six seconds of a tone, with every sample below `gate` cut to zero. */
function* speech(peak: number, gate: number) {
  for (let frame = 0; frame < 60; frame++) {
    yield Int16Array.from({ length: 1600 }, (_, index) => {
      // The phase runs on across frames, so there is no jump between them.
      const sample = Math.trunc(peak * Math.sin((frame * 1600 + index + 0.5) / 7));
      return Math.abs(sample) < gate ? 0 : sample;
    });
  }
}

test.each([
  { name: 'quiet speech cut to zeros', peak: 8000, gate: 5000, found: true },
  { name: 'a whole signal', peak: 8000, gate: 0, found: false },
  { name: 'a signal too quiet to judge', peak: 2000, gate: 1900, found: false },
])('a noise gate is found in $name: $found', ({ peak, gate, found }) => {
  const onGate = vi.fn();
  const level = new SpeechLevel(false, onGate);
  for (const frame of speech(peak, gate)) level.adjust(frame);
  // However many of the 60 frames show the gate, it is reported once.
  expect(onGate).toHaveBeenCalledTimes(found ? 1 : 0);
  expect(level.raw).toBe(found);
});

test('quiet raw speech is amplified without overflow, and silence isn’t', () => {
  const level = new SpeechLevel(true, () => undefined);
  let loudest = 0;
  for (const frame of speech(1000, 0)) {
    level.adjust(frame);
    // Overwritten by each frame, so it ends as the peak of the last one, when the gain has had
    // time to grow. A peak of 1000 has to become more than 15 times as high.
    loudest = Math.max(...frame);
  }
  expect(loudest).toBeGreaterThan(15_000);
  // Comes while the gain is still high: the samples must stop at the 16-bit maximum instead of
  // wrapping round.
  const sudden = new Int16Array(1600).fill(30_000);
  level.adjust(sudden);
  expect(Math.max(...sudden)).toBe(32_767);
  const gain = level.gain;
  level.adjust(new Int16Array(1600).fill(5));
  expect(level.gain).toBe(gain);
});
