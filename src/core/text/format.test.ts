/*
 * Checks durations, day labels, ages and masked phone numbers against fixed examples. Cases that
 * depend on the current day set a fake clock first, and the real one returns after each test. One
 * test also changes the browser's time zone over the DevTools protocol.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { fmtAge } from './age';
import { fmtClock, fmtDate, fmtDayLabel, fmtDur, fmtWhen } from './format';
import { kxMaskPhone } from './phone';

afterEach(() => void vi.useRealTimers());

// Rounding comes before the split into minutes: 59.6 becomes 60 and reads 01:00, not 00:60.
test.each([
  [59.6, '01:00'],
  [3600, '1:00:00'],
  [-5, '00:00'],
  [undefined, '00:00'],
])('a length of %s s reads %s', (seconds, text) => expect(fmtDur(seconds)).toBe(text));

test('a running clock counts a second once it has passed', () => expect(fmtClock(3665.9)).toBe('01:01:05'));

describe('days, seen on a Wednesday at ten', () => {
  // The 12th is six days back and still gets its weekday; the 7th is eleven back and gets its
  // date. Tomorrow counts as today. Numbers below 1e11 are taken as seconds, larger ones as
  // milliseconds, also when given as text.
  test.each([
    ['2026-03-18T09:00:00', '今天'],
    ['2026-03-19T09:00:00', '今天'],
    ['2026-03-17T23:50:00', '昨天'],
    ['2026-03-12T08:00:00', '周四'],
    ['2026-03-07T08:00:00', '3月7'],
    [String(Date.parse('2026-03-17T08:00:00')), '昨天'],
    [Date.parse('2026-03-17T08:00:00') / 1000, '昨天'],
    ['no date', ''],
  ])('%s reads %s', (time, label) => {
    vi.useFakeTimers({ now: new Date('2026-03-18T10:00:00') });
    expect(fmtDayLabel(time)).toBe(label);
  });
  test('a missing time is an empty text', () => expect(fmtWhen(0)).toBe(''));
});

test('yesterday is a day of the calendar, also when the clocks change', async () => {
  await cdp().send('Emulation.setTimezoneOverride', { timezoneId: 'Europe/Berlin' });
  // The 25th of October 2026 has 25 hours there, the 29th of March 23.
  for (const [now, yesterday, before] of [
    ['2026-10-26T23:30', '2026-10-25T00:10', '2026-10-24T23:50'],
    ['2026-03-30T00:30', '2026-03-29T23:50', '2026-03-28T23:50'],
  ]) {
    // Parsed after the zone is set, so these are Berlin times. Midnights 23 hours apart are 0.96
    // days, which must round to 1.
    vi.useFakeTimers({ now: new Date(now!) });
    expect([fmtDayLabel(yesterday), fmtDate(yesterday), fmtDate(before)]).toEqual([
      '昨天',
      '昨天',
      `${new Date(before!).getMonth() + 1}月${new Date(before!).getDate()}日`,
    ]);
  }
  await cdp().send('Emulation.setTimezoneOverride', { timezoneId: '' });
});

// 09:00:01 is 3599 seconds back, one short of an hour. Hours count across midnight, so 23:59 isn't
// yesterday here.
test.each([
  ['2026-03-18T10:01:00', '刚刚'],
  ['2026-03-18T09:00:01', '59 分钟前'],
  ['2026-03-17T23:59:00', '10 小时前'],
  ['2026-03-11T10:00:01', '6 天前'],
  ['2026-03-10T10:00:00', '3月10日'],
  ['?', ''],
])('at ten on the 18th, %s is %s', (time, age) => {
  vi.useFakeTimers({ now: new Date('2026-03-18T10:00:00') });
  expect(fmtAge(time)).toBe(age);
});

test.each([
  ['+8613812345678', '138****5678'],
  ['12345', '12345'],
  [undefined, ''],
])('the phone %s is masked as %s', (phone, text) => expect(kxMaskPhone(phone)).toBe(text));
