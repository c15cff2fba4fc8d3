/*
 * Polls the watcher twice over faked time: the first poll starts the low-level period, the second
 * finds it exactly 15 s long.
 */
import { expect, test, vi } from 'vitest';
import { SignalWatch } from './signal-watch';

test('a covered microphone is noticed after 15 s, also when the shell reports its level as texts', () => {
  vi.useFakeTimers();
  window.KestroNative = { getCurrentLevel: () => ({ peak: '0.002', rms: '0.001' }) as never };
  const microphone = new SignalWatch();
  expect(microphone.poll()).toBe('normal');
  vi.advanceTimersByTime(15_000);
  expect(microphone.poll()).toBe('blocked');
});
