import { service } from '../../net/service.fixture';
import { beforeEach, expect, test, vi } from 'vitest';
import { mayRenew } from '../../net/unrepeatable';
import { userLeaves } from '../../net/user-change';
import { App } from '../app';
import { emit } from '../events';
import { recordings } from '../records';
import { dayOf, dueText, reminderTime, todos, type TodoChange } from '.';

/**
 * A Wednesday. Without an offset the text is read as local time, so the expected days don't depend
 * on the machine's time zone.
 */
const NOW = new Date('2026-08-05T10:00');

const listed = (...titles: string[]) => titles.map((id) => ({ id, title: id, record_id: 'r' }));
const writes = () => service.calls.filter(({ method }) => method === 'POST');
const reads = () => service.to('workspace/todos');

// The fake clock must be set before the list is loaded. The log is emptied afterwards, so that
// this first reading doesn't count in `reads()`. Vitest calls the returned function after each
// test.
beforeEach(async () => {
  service.reset(() => Response.json({ ok: true, data: { todos: listed('a', 'b', 'c') } }));
  vi.useFakeTimers({ now: NOW });
  await todos.load();
  service.calls = [];
  return () => vi.useRealTimers();
});

test('todos ticked in a row are each sent and read again once, after a pause', async () => {
  // The changes aren't awaited, so all three are under way together.
  for (const { id } of todos.list!) void todos.change({ id, record_id: 'r' }, { status: 'done' });
  // The tick shows before any time has passed, thus before the service has answered.
  expect(todos.find('c')?.status).toBe('done');
  await vi.advanceTimersByTimeAsync(900);
  expect([writes().length, reads().length]).toEqual([3, 0]);
  await vi.advanceTimersByTimeAsync(5000);
  expect([writes().length, reads().length]).toEqual([3, 1]);
  await vi.waitFor(() => expect(todos.find('c')?.status, 'what the service says holds').toBeUndefined());
});

test('the list isn’t read again while somebody ticks one todo after the other, however slow the line is', async () => {
  const { answer } = service;
  const line: (() => void)[] = [];
  // Only writes are held back, each until the test calls its entry in `line`. Readings would be
  // answered at once, so a premature one would be noticed.
  service.answer = (call) => (call.method === 'POST' ? new Promise((resolve) => line.push(() => resolve(answer(call)))) : answer(call));
  for (const id of ['a', 'b', 'c']) {
    const change = todos.change({ id, record_id: 'r' }, { status: 'done' });
    await vi.advanceTimersByTimeAsync(1500);
    line.shift()!();
    await change;
    await vi.advanceTimersByTimeAsync(2000);
    expect(reads()).toHaveLength(0);
  }
  // No further tick follows, so the pause can now run out and the single reading is due.
  await vi.advanceTimersByTimeAsync(5000);
  expect(reads()).toHaveLength(1);
});

test.each([
  [null, {}],
  [{ today: null, week: 2 }, { week: 2 }],
])('counts that the service doesn\'t know are left out: %o', async (counts, known) => {
  service.answer = () => Response.json({ ok: true, data: { todos: [], counts } });
  await todos.load();
  expect(todos.counts).toEqual(known);
});

test.each<[TodoChange, listed: object, counts: object]>([
  [{ status: 'deleted' }, { status: 'deleted' }, { overdue: 1, week: 0 }],
  [{ status: 'snoozed' }, { status: 'snoozed' }, { overdue: 1, week: 0 }],
  [{ due: dayOf('今天', NOW) }, { bucket: 'today' }, { overdue: 1, week: 0, today: 1 }],
  // Ticked, it stays where it is for a while.
  [{ status: 'done' }, { status: 'open', bucket: 'overdue' }, { overdue: 1, week: 0 }],
  [{ owner: '我' }, { bucket: 'overdue' }, { overdue: 2, week: 0 }],
])('a todo changed by %o is moved at once, and stays there when the list can’t be read', async (fields, expected, counts) => {
  const all = listed('a', 'b').map((todo) => ({ ...todo, status: 'open', bucket: 'overdue' }));
  service.answer = () => Response.json({ ok: true, data: { todos: all, counts: { overdue: 2, week: 0 } } });
  await todos.load();
  // Writes succeed from here on and readings fail, so what is shown later can only come from the
  // local change.
  service.answer = ({ method }) => Response.json({ ok: method === 'POST' });
  void todos.change({ id: 'a', record_id: 'r' }, fields);
  // Looks once right after the change, and again when the new reading has been tried.
  for (const ms of [0, 5000]) {
    await vi.advanceTimersByTimeAsync(ms);
    expect([todos.list![0], todos.counts]).toMatchObject([expected, counts]);
  }
  // Proves that the reading did fail, so the check at 5000 ms wasn't made too early to matter.
  await vi.waitFor(() => expect(todos.hasFailed).toBe(true));
});

test('todos are hidden with their deleted recording, and come back with it', () => {
  recordings.hide('r', true);
  emit('record-hidden', { id: 'r' });
  expect(todos.list).toEqual([]);
  recordings.hide('r', false);
  emit('record-kept', { id: 'r' });
  expect(todos.list).toHaveLength(3);
});

test('a refused change is undone, and a later one of the same todo stays', async () => {
  // The reply depends on the body: the tick is refused, the new owner accepted.
  service.answer = ({ body }) => Response.json({ ok: (body as { status?: string }).status !== 'done', error: { code: 'NO' } });
  const tick = todos.change({ id: 'a' }, { status: 'done' });
  const assign = todos.change({ id: 'a' }, { owner: '我' });
  await expect(tick).rejects.toThrow();
  await assign;
  expect(todos.find('a')).toMatchObject({ owner: '我' });
  expect(todos.find('a')?.status).toBeUndefined();
  const written = writes().map(({ url, body }) => [url.split('todos/')[1], body]);
  expect(written).toEqual([['a/status', { status: 'done' }], ['a/owner', { owner: '我' }]]);
});

// The caller knows 订酒店 as `r:1`. In the first row it is still there; in the second it has moved to
// index 2, so `r%3A2` is sent, with the colon encoded. In the third it is gone, so nothing is
// sent.
test.each<[TodoChange, string[], string?]>([
  [{ status: 'done' }, ['写周报', '订酒店', '打电话'], 'r%3A1'],
  [{ status: 'done' }, ['打电话', '写周报', '订酒店'], 'r%3A2'],
  [{ due: '2026-01-01' }, ['写周报', '打电话']],
])('a change finds a todo whose id is an outdated index, or is refused: %o in %o', async (fields, titles, sent) => {
  const now = titles.map((title, index) => ({ id: `r:${index}`, title, record_id: 'r' }));
  App.activeRecord = { id: 'r', todos: titles.map((title) => ({ title })) };
  service.answer = () => Response.json({ ok: true, data: { todos: now } });
  const change = todos.change({ id: 'r:1', title: '订酒店', record_id: 'r' }, fields);
  await (sent ? change : expect(change).rejects.toThrow());
  expect(writes().map(({ url }) => url.split('todos/')[1]!.split('/')[0])).toEqual(sent ? [sent] : []);
  // The open recording notes the status under the index found now: `{ 2: 'done' }` in the second
  // row. After a refusal it gets no metadata.
  expect(App.activeRecord.metadata?.todo_status).toEqual(sent && { [titles.indexOf('订酒店')]: 'done' });
  // In the second row index 1 belongs to 写周报, which must not take over the tick.
  const expected: unknown = titles[1] === '订酒店' ? expect.objectContaining(fields) : now[1];
  expect(todos.now(now[1]!), 'another todo at the same index is unchanged').toEqual(expected);
});

test('a late list doesn’t undo a saved change, which the open recording has too', async () => {
  App.activeRecord = { id: 'r', todos: [{ title: '甲' }, { tid: 'b', title: '乙' }] };
  const held: (() => void)[] = [];
  const answer = () => Response.json({ ok: true, data: { todos: listed('b') } });
  service.answer = ({ method }) =>
    method === 'POST' ? Response.json({ ok: true }) : new Promise((resolve) => held.push(() => resolve(answer())));
  const reading = todos.load();
  // Lets the reading reach the service, so that `held[0]` exists and its list is older than the
  // change.
  await vi.advanceTimersByTimeAsync(0);
  await todos.change({ id: 'b', record_id: 'r' }, { owner: '我' });
  held[0]!();
  await reading;
  expect(todos.find('b')?.owner).toBe('我');
  expect(App.activeRecord.todos).toEqual([{ title: '甲' }, { tid: 'b', title: '乙', owner: '我' }]);
});

test('an automatic reload waits until a change is saved, also while its todo is still being looked up', async () => {
  const now = [{ id: 'r:1', title: '订酒店', record_id: 'r' }];
  const answers: (() => void)[] = [];
  // Holds back every request, so that the test can look at `mayRenew` during each.
  service.answer = () => new Promise((resolve) => answers.push(() => resolve(Response.json({ ok: true, data: { todos: now } }))));
  const change = todos.change(now[0]!, { status: 'done' });
  // The change needs two requests, one after the other; the second is sent only when the first has
  // been answered.
  for (const step of [1, 2]) {
    await vi.waitFor(() => expect(answers).toHaveLength(step));
    expect(mayRenew()).toBe(false);
    answers.at(-1)!();
  }
  await change;
  expect(mayRenew()).toBe(true);
});

// 本周 means the coming Sunday: from Wednesday the 5th that is the 9th, but on Sunday the 9th it is
// already the 16th. 下周 is seven days on, here the 12th.
test.each([
  ['明天', '2025-12-31', '2026-01-01'],
  ['本周', '2026-08-05', '2026-08-09'],
  ['本周', '2026-08-09', '2026-08-16'],
  ['下周', '2026-08-05', '2026-08-12'],
] as const)('%s on %s means %s', (word, today, expected) => {
  expect(dayOf(word, new Date(`${today}T12:00`))).toBe(expected);
});

// The year isn't left out by calendar year: 4 February 2027, 183 days ahead, goes without it,
// while 31 December 2025 shows it. Text that is no date is returned unchanged.
test.each([
  ['2026-08-04', '昨天 到期'],
  ['2026-08-05', '今天 到期'],
  ['2026-08-06', '明天 到期'],
  ['2026-08-09', '8月9日 到期'],
  ['2025-12-31', '2025年12月31日 到期'],
  ['2027-02-04', '2月4日 到期'],
  ['2027-08-06', '2027年8月6日 到期'],
  ['尽快', '尽快'],
])('on the 5th of August 2026, a todo that is due %s says %s', (due, text) => expect(dueText(due)).toBe(text));

test('a reminder counts from the day on which the todo is due', () => {
  expect(reminderTime('due_09', '2026-01-01')).toEqual(new Date(2026, 0, 1, 9));
  // The evening before 1 January falls in the previous year.
  expect(reminderTime('prev_18', '2026-01-01')).toEqual(new Date(2025, 11, 31, 18));
  expect(reminderTime('prev_18')).toBeUndefined();
});

test('a change that waits for an earlier one of the same todo isn’t sent as the next user', async () => {
  // The first change never gets its reply, so the second one keeps waiting behind it.
  service.answer = () => new Promise(() => undefined);
  const [todo] = todos.list!;
  const made = ['张三', '李四'].map((owner) => todos.change(todo!, { owner }).catch(() => undefined));
  await vi.advanceTimersByTimeAsync(100);
  userLeaves();
  // The changes may never settle, so the wait ends after 100 ms at the latest.
  await Promise.race([Promise.all(made), vi.advanceTimersByTimeAsync(100)]);
  expect(writes()).toHaveLength(1);
});
