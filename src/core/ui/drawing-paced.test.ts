/*
 * Feeds a drawing that blocks for 25 ms with a new piece about every millisecond.
 */
import { expect, test } from 'vitest';
import { drawingPaced } from './drawing-paced';

const pass = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

test('drawing growing content takes a quarter of the time at most, and includes the last piece', async () => {
  let pieces = 0;
  let drawn = 0;
  let drawings = 0;
  const draw = drawingPaced(() => {
    const until = performance.now() + 25;
    while (performance.now() < until);
    drawn = pieces;
    drawings++;
  });
  const end = performance.now() + 500;
  while (performance.now() < end) {
    pieces++;
    draw();
    await pass(1);
  }
  // Each drawing is followed by a pause of at least 3 × 25 = 75 ms, so about five fit into 500 ms;
  // the sixth is leeway.
  expect(drawings).toBeLessThanOrEqual(6);
  await expect.poll(() => drawn).toBe(pieces);
});
