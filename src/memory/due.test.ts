import { expect, test } from 'vitest';
import { dueIn } from './due';

const now = new Date('2026-03-10T21:30').getTime();

test.each([
  ['2026-03-10', 0, false],
  ['2026-03-09', -1, true],
  ['2026-03-13', 3, false],
  ['2026-03-09T15:30', -1, true],
  ['2026-03-13T21:30', 3, false],
])('%s is %i days away', (due, days, isPast) => {
  expect(dueIn(due, now)).toEqual({ days, isPast });
});

test('what is no date has no due date', () => {
  expect([undefined, '', '下周', '2026-13-40'].map((due) => dueIn(due, now))).toEqual([undefined, undefined, undefined, undefined]);
});
