/*
 * Pins the limits at which the storage and microphone checks change their verdict, and the order
 * in which their verdicts compete for one banner.
 */
import { expect, test } from 'vitest';
import { fmtPosition } from '../../core';
import { bannerFor, micQualityState, storageLevel } from './rules';

// At 32,000 bytes a second, 1,920,000 bytes last 60 s and 19,200,000 last 600 s: both limits still
// belong to the worse level.
test.each([
  [0, 'stop'],
  [1_920_000, 'stop'],
  [1_920_001, 'warn'],
  [19_200_000, 'warn'],
  [19_200_001, 'ok'],
  [-1, 'unknown'],
  [NaN, 'unknown'],
  [null, 'unknown'],
])('%s free bytes: %s', (free, level) => expect(storageLevel(free, 32_000)).toBe(level));

test.each([
  [{ rms: 0.004, lowSec: 12 }, 'normal'],
  [{ rms: 0.004, lowSec: 12, clipRatio: 0.03 }, 'adjusted'],
  [{ rms: 0.004, lowSec: 15, clipRatio: 0.03 }, 'blocked'],
  [{ lowSec: 60 }, 'normal'],
  [{ rms: 0.2, clipRatio: 0.02 }, 'normal'],
])('signal %o: %s', (signal, state) => expect(micQualityState(signal)).toBe(state));

test('one banner at a time, storage before microphone', () => {
  // 3965 s are 66 min 5 s: minutes aren't carried into hours.
  expect(bannerFor('stop', 'blocked', 3965)).toMatchObject({ kind: 'stop', desc: '音频已保存至 66:05，清理空间后可以继续' });
  expect(bannerFor('warn', 'blocked', 0)?.kind).toBe('warn');
  expect(bannerFor('unknown', 'blocked', 0)?.kind).toBe('mic-blocked');
  expect(bannerFor('ok', 'normal', 0)).toBeNull();
  expect(fmtPosition(-3)).toBe('00:00');
});
