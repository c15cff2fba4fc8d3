/*
 * Checks kxWhenLite with a table of texts, each with the day it is said on and the expected day
 * and time, joined by a space.
 */
import { expect, test } from 'vitest';
import { kxWhenLite } from './spoken-date';

const MONDAY = '2025-06-02';
const THURSDAY = '2025-06-05';
const SUNDAY = '2025-06-08';

// An empty result means that nothing usable was found: in the row with 25:00, the first time is
// invalid and the later one isn't tried.
test.each([
  ['2025/6/9 14:30 评审', MONDAY, '2025-06-09 14:30'],
  ['6月2号', MONDAY, '2025-06-02'],
  ['6月1日', MONDAY, '2026-06-01'],
  ['2月30日', MONDAY, '2026-03-02'],
  ['今晚 8:00', MONDAY, '2025-06-02 08:00'],
  ['明早', MONDAY, '2025-06-03'],
  ['后天下午3点', MONDAY, '2025-06-04'],
  ['周一', MONDAY, '2025-06-02'],
  ['下周一', MONDAY, '2025-06-09'],
  ['下下周日', MONDAY, '2025-06-22'],
  ['周三', THURSDAY, '2025-06-11'],
  ['下周三 15:00', THURSDAY, '2025-06-11 15:00'],
  ['礼拜五', THURSDAY, '2025-06-06'],
  ['下周三', SUNDAY, '2025-06-11'],
  ['星期天', SUNDAY, '2025-06-08'],
  ['下周三 3月5日', MONDAY, '2026-03-05'],
  ['9：05', MONDAY, '09:05'],
  ['25:00 然后 10:00', MONDAY, ''],
  ['周末', MONDAY, ''],
  [undefined, MONDAY, ''],
])('%s, said on %s, is %s', (words, today, expected) => {
  // Without a zone the string is local time; late evening shows that calendar days are counted,
  // not spans of 24 hours.
  const { date, time } = kxWhenLite(words, new Date(`${today}T23:30`));
  expect([date, time].filter(Boolean).join(' ')).toBe(expected);
});
