/*
 * Pins down how the feed words its entries: whom an item is attributed to, how drafts are titled,
 * and how follow-ups, people and topics read in one line. The tests share one briefing with two
 * known people and extend it by spreading, so none of them alters it for the next.
 */
import { expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { isoDay, type Todo } from '../../core/todos';
import type { Briefing } from '../briefing';
import { firstTodos, initiativeDue, peopleLine, personOf, runTitle, topicLine } from './texts';

const about: Briefing = { pending: 0, runs: [], inits: [], kept: [], people: [{ name: '小林' }, { name: '王总' }], topics: [], stats: {}, recents: [] };

// An owner other than oneself wins, trimmed. Otherwise a known name in the text counts, then the
// first character after a prefix such as "承诺：". With nothing left after "待办: ", the fallback is
// "办".
test.each([
  [{ title: '报价', owner: ' 阿杰 ' }, '阿杰'],
  [{ title: '给王总报价', owner: 'me' }, '王总'],
  [{ title: '承诺：周五交稿', owner: '我' }, '周'],
  [{ title: '待办: ' }, '办'],
])('the person that %o is about: %s', (item, person) => expect(personOf(about, item)).toBe(person));

test.each([
  ['王总 · 报价', '回复 王总：报价'],
  ['王总的报价', '回复 王总：报价'],
  ['与王总的沟通会', '回复 王总：与王总的沟通会'],
  ['王总', '回复 王总：AI 草稿'],
  ['周一例会', '回复：周一例会'],
  [' ', '回复起草 · AI 草稿'],
])('a draft for %o is called %s', (record_title, title) => expect(runTitle(about, { record_title })).toBe(title));

test('due todos come first; without any, those that are open', () => {
  const todo = (id: string, bucket: Todo['bucket'], status?: Todo['status']): Todo => ({ id, bucket, status });
  const ids = (...all: Todo[]) => firstTodos(all, 2).map(({ id }) => id).join('');
  // "a" isn't due and "c" is done, which leaves "b" and "d" in their given order.
  expect(ids(todo('a', 'later'), todo('b', 'today'), todo('c', 'overdue', 'done'), todo('d', 'overdue'))).toBe('bd');
  expect(ids(todo('a', 'later'), todo('b', 'undated'), todo('c', 'later'))).toBe('ab');
});

test('a follow-up says when it is due', () => {
  // The last value names no day, so the text falls back to "进行中".
  const dues = [{ due: Date.now() }, { due_at: Date.now() - 86_400_000 }, { due: '2026-03-09T12:00' }, { due: '下次' }];
  expect(dues.map((due) => initiativeDue({ id: '1', ...due }).text)).toEqual(['今天到期', '昨天前', '3月9日前', '进行中']);
});

test('west of Greenwich, a date without a time is a local day, too', async () => {
  // JavaScript reads a bare "2026-03-09" as midnight UTC, which is still 8 March in Los Angeles.
  await cdp().send('Emulation.setTimezoneOverride', { timezoneId: 'America/Los_Angeles' });
  expect(initiativeDue({ id: '1', due: isoDay(new Date()) }).text).toBe('今天到期');
  await cdp().send('Emulation.setTimezoneOverride', { timezoneId: '' });
});

test('people are listed with their open matters, topics with their latest recording', () => {
  const inits = [{ id: '1', title: '回王总' }, { id: '2', title: '跟进', content: '给王总寄合同' }];
  expect(peopleLine({ ...about, inits }, [{ id: 't', title: '王总的报价' }])).toBe('王总 3 件进行中');
  expect(peopleLine(about, [])).toBe('小林 · 王总');
  // The title lacks "报价"; the recording is found through its decisions.
  const recents = [{ id: 'r', title: '王总来访', decisions: ['先报价'] }];
  const lines = ['报价', '招聘'].map((name) => topicLine({ name }, recents, about.people));
  expect(lines).toEqual(['王总 · 最新：王总来访', '点击问最新结论']);
});
