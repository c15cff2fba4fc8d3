/*
 * Plays a fresh recording in a real audio element, with the repair installed before the source is
 * set, so that `loadedmetadata` isn't missed.
 */
import { expect, test } from 'vitest';
import { installDurationRepair } from './recorded-duration';
import { recordTone } from './recorded-tone.fixture';

test('a player of a streamed recording finds its duration and keeps its position', async () => {
  installDurationRepair();
  const player = document.body.appendChild(document.createElement('audio'));
  player.src = URL.createObjectURL(await recordTone());
  // NaN and Infinity, the unknown durations, fail this check.
  await expect.poll(() => player.duration).toSatisfy((seconds) => seconds > 0.5 && seconds < 2);
  await expect.poll(() => player.currentTime).toBe(0);
});
