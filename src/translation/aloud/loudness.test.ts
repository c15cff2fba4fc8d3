/*
 * Checks the gain: 0.28 / 0.14 gives 2, while 0.28 / 0.01 = 28 is capped at 6.
 */
import { expect, test } from 'vitest';
import { measureLoudness } from './loudness';

test.each([
  [0, 1],
  [0.01, 6],
  [0.14, 2],
  [0.28, 1],
  [0.5, 0.85],
])('speech at a level of %s is played %s times as loud', (level, gain) => {
  // Negative samples count by their size.
  expect(measureLoudness([new Float32Array(500_000).fill(-level)]).gain).toBeCloseTo(gain, 5);
});
