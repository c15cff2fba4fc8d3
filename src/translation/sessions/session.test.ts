/*
 * Checks how `whenTranslated` words a time with the clock held at 10:00 on 18 March 2026: today
 * and yesterday keep the time, older days show the date alone.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { whenTranslated } from './session';

afterEach(() => void vi.useRealTimers());

test.each([
  ['2026-03-18T09:05:00', '今天 09:05'],
  ['2026-03-17T20:00:00', '昨天 20:00'],
  ['2026-03-16T20:00:00', '3月16日'],
  ['2026-03-07T20:00:00', '3月7日'],
  ['no date', ''],
])('on the 18th, a translation of %s is listed with "%s"', (time, text) => {
  vi.useFakeTimers({ now: new Date('2026-03-18T10:00:00') });
  expect(whenTranslated(time)).toBe(text);
});
