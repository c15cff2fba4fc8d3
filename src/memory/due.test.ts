/*
 * Checks dueIn against a fixed moment and dueWords, which takes no clock, against the real one.
 */
import { expect, test } from 'vitest';
import { dueIn, dueWords } from './due';

const now = new Date('2026-03-10T21:30').getTime();

// The fourth case lies 30 hours back: -1.25 days, rounded to -1. Bare dates ignore the hour of
// `now`, so today isn't past even at 21:30.
test.each([
  ['2026-03-10', 0, false],
  ['2026-03-09', -1, true],
  ['2026-03-13', 3, false],
  ['2026-03-09T15:30', -1, true],
  ['2026-03-13T21:30', 3, false],
])('%s is %i days away', (due, days, isPast) => {
  expect(dueIn(due, now)).toEqual({ days, isPast });
});

test('a text that isn’t a date has no due date', () => {
  expect([undefined, '', '下周', '2026-13-40'].map((due) => dueIn(due, now))).toEqual([undefined, undefined, undefined, undefined]);
});

test('a commitment with time left is never called overdue', () => {
  const day = (ahead: number) => new Date(Date.now() + ahead * 86_400_000).toISOString();
  expect([dueWords(day(3)), dueWords(day(-3)), dueWords(day(-3), '逾期'), dueWords('下周')]).toEqual(['还有 3 天', '已逾期 3 天', '逾期 3 天', '']);
});
