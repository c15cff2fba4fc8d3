/*
 * Checks the grouping and order of events against a fixed Monday, so that relative days have one
 * answer.
 */
import { expect, test } from 'vitest';
import type { CalendarEvent } from '../workspace/calendar';
import { byDay } from './agenda';

test('events are grouped by day; those whose text names no day come last', () => {
  const now = new Date('2025-06-02T09:00');
  const events = [
    { title: 'a', when: '15:00 开会' },
    { title: 'b', when: '下周三 15:00' },
    { title: 'c', when: '旧的', date: '2025-06-01' },
    { title: 'd', date: '2025-06-11', time: '08:00' },
  ];
  // A dash marks an unset field: "a" stays undated, so even the time in its text isn't taken over.
  const inShort = ({ title, time, overdue }: CalendarEvent) => `${title} ${time ?? '-'} ${overdue ?? '-'}`;
  expect(byDay(events, now).map(([day, its]) => [day, ...its.map(inShort)])).toEqual([
    ['2025-06-01', 'c - true'],
    ['2025-06-11', 'b 15:00 false', 'd 08:00 false'],
    ['', 'a - -'],
  ]);
});
