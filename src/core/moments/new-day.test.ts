/*
 * Runs the day watch on a fake clock with hand-sent visibility events, and notes the date on which
 * each event arrives.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { on } from '../events';
import { watchDays } from './new-day';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the event of a new day comes once, within five minutes after midnight or when the user returns to the page', () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 18, 22) });
  const told: number[] = [];
  on('new-day', () => told.push(new Date().getDate()));
  const comeBack = () => document.dispatchEvent(new Event('visibilitychange'));
  watchDays();
  comeBack();
  // One millisecond short of midnight, so it is still the 18th.
  vi.advanceTimersByTime(2 * 3_600_000 - 1);
  expect(told).toEqual([]);
  // Now it is 00:05:00.000, past the longest random delay.
  vi.advanceTimersByTime(300_001);
  comeBack();
  expect(told).toEqual([19]);
  // No timer runs while a phone sleeps.
  vi.setSystemTime(new Date(2026, 2, 21, 7));
  comeBack();
  expect(told).toEqual([19, 21]);
  vi.advanceTimersByTime(17 * 3_600_000 + 300_000);
  expect(told).toEqual([19, 21, 22]);
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  // This ends on the 23rd at 06:05. The timer fired while the page was hidden, which left the day
  // unrecorded, so the return still announces it.
  vi.advanceTimersByTime(30 * 3_600_000);
  expect(told).toEqual([19, 21, 22]);
  hidden.mockReturnValue(false);
  comeBack();
  expect(told).toEqual([19, 21, 22, 23]);
});
