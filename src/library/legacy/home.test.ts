import { expect, test } from 'vitest';
import { mostUrgent } from './home';
import { byPerson, lengthInWords } from './short-list';

test('todos that need a confirmation come first, sorted by risk and date', () => {
  const todo = (id: string, risk_level: string | undefined, day: number) => ({
    id,
    risk_level: risk_level as 'L2',
    created_at: `2026-03-0${day}`,
  });
  // A missing level and a lowercase 'l0' both count as L0. The oldest of these four falls to the
  // limit of three.
  const simple = [todo('old', 'L0', 1), todo('new', undefined, 4), todo('middle', 'l0', 3), todo('older', 'L0', 2)];
  const ids = (todos: { id: string }[]) => todos.map(({ id }) => id);
  expect(ids(mostUrgent(simple))).toEqual(['new', 'middle', 'older']);
  expect(ids(mostUrgent([...simple, todo('l1', 'L1', 5), todo('l2', 'l2', 1)]))).toEqual(['l2', 'l1']);
});

// Incomplete minutes are dropped, and so are zero minutes after a full hour.
test.each([
  [3599, '59 分钟'],
  [3600, '1 小时'],
  [3660, '1 小时 1 分'],
])('%i seconds are %s', (seconds, text) => expect(lengthInWords(seconds)).toBe(text));

test('people with equally many recordings keep their order', () => {
  // The recording without people belongs to no group.
  const records = [['乙'], ['甲'], [], ['丙'], ['丙']].map((people, index) => ({ id: String(index), people }));
  expect(byPerson(records).map(([name, { length }]) => name + length)).toEqual(['丙2', '乙1', '甲1']);
});
