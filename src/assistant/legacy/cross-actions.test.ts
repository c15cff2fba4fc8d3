import { expect, test } from 'vitest';
import type { Todo } from '../../core/todos';
import { ofThisWeek, withSimpleTodos } from './cross-actions';

const DAY = 86_400_000;
const NOW = 20_000 * DAY;
const records = (count: number, daysBetween: number) =>
  Array.from({ length: count }, (_, index) => ({ id: `r${index}`, created_at: NOW - index * daysBetween * DAY }));

// At 1.5 days apart, ages 0 to 6 fit into the week, which makes 5. At 4 days only two fit, so the
// latest 10 are taken. At 0.1 all 30 fit and are cut to 20.
test.each([
  [30, 1.5, 5],
  [30, 4, 10],
  [30, 0.1, 20],
])('of %i recordings, one every %d days, the weekly report covers %i', (count, days, expected) => {
  expect(ofThisWeek(records(count, days), NOW)).toHaveLength(expected);
});

test('a batch takes the recordings with todos that need no approval, or else the latest ones', () => {
  const all = records(20, 1);
  const todo = (record_id: string, risk_level?: string) => ({ id: record_id, record_id, risk_level }) as Todo;
  // A missing risk and a lower-case one both count as L0; "gone" matches no recording.
  const todos = [todo('r3'), todo('r5', 'l0'), todo('r6', 'L2'), todo('gone')];
  expect(withSimpleTodos(all, todos)).toEqual({ records: [all[3], all[5]], count: 2 });
  expect(withSimpleTodos(all, [todo('r6', 'L2')])).toEqual({ records: all.slice(0, 15), count: 0 });
  expect(withSimpleTodos(all, all.map(({ id }) => todo(id)))).toEqual({ records: all.slice(0, 15), count: 20 });
});
