import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { userLeaves } from '../../net/user-change';
import { App } from '../../core';
import { decide, editText, groups, load } from './approvals';
import { letGo } from './let-go';

test('whoever signs out while copies of a mail are being dropped lets none go as the next user', async () => {
  const pending_approvals = [{ id: '1', tool_name: 'draft_external_email', preview: { details: { to: '王总', subject: '报价', preview: '附上报价' } } }];
  const runs = ['a', 'b'].map((id) => ({ id, pending_approvals }));
  service.reset(({ url }) => (url.endsWith('approve-bulk') ? new Promise(() => undefined) : Response.json({ ok: true, data: { runs } })));
  await load('r');
  const decided = decide(groups()[0]!, true);
  await expect.poll(() => service.to('approve-bulk')).toHaveLength(1);
  userLeaves();
  expect(await decided).toBe(false);
  expect(service.to('approve')).toEqual([]);
  expect(Object.keys(localStorage).filter((key) => key.includes('unanswered'))).toEqual([]);
});

/** With a clock that only the test moves. */
async function decideFirst(approved: boolean): Promise<boolean> {
  const told = vi.fn();
  void decide(groups()[0]!, approved).then(told);
  while (told.mock.calls.length === 0) await vi.advanceTimersByTimeAsync(100);
  return told.mock.calls[0]![0] as boolean;
}

test('a mail whose answer was lost does not go out a second time as another draft of the same action', async () => {
  vi.useFakeTimers();
  const run = (id: string, updated_at: number) =>
    ({ id, updated_at, pending_approvals: [{ id: '1', tool_name: 'draft_external_email', preview: { details: { to: '王总', subject: '报价', preview: `附上报价 ${id}` } } }] });
  let runs = [run('a', 1)];
  service.reset(({ method }) => (method === 'POST' ? Promise.reject(new TypeError('no network')) : Response.json({ ok: true, data: { runs } })));
  const approve = async () => expect(await decideFirst(true)).toBe(false);
  await load('r');
  await approve();
  // The user has it drafted anew.
  runs = [run('a', 1), run('b', 2)];
  await load('r');
  expect(groups()).toMatchObject([{ run: { id: 'b' }, duplicates: [{ run: { id: 'a' } }] }]);
  await approve();
  // The first one was on its way all the time.
  runs = [{ ...run('a', 1), pending_approvals: [] }, run('b', 2)];
  await vi.advanceTimersByTimeAsync(60_000);
  await approve();
  expect(letGo.isAnother('r', groups()[0]!), 'the user is told').toBe(true);
  expect(service.to('approve').map(({ url }) => url.split('/').at(-2))).toEqual(['a']);
  await vi.waitFor(() => expect(document.querySelector('#kx-toast')?.textContent).toBe('「报价」这条已经处理过了'));
  vi.useRealTimers();
});

test('a mail that didn’t get out and is then held back counts as never sent', async () => {
  vi.useFakeTimers();
  const approval = { id: '1', tool_name: 'draft_external_email', preview: { details: { to: '王总', subject: '合同', preview: '附上合同' } } };
  service.reset(({ method, body }) =>
    method === 'POST' && (body as { approved: boolean }).approved
      ? Promise.reject(new TypeError('no network'))
      : Response.json({ ok: true, data: { runs: [{ id: 'c', pending_approvals: [approval] }] } }));
  await load('s');
  expect([await decideFirst(true), letGo.isAny('s')]).toEqual([false, true]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([await decideFirst(false), letGo.isAny('s')]).toEqual([true, false]);
  vi.useRealTimers();
});

test('a mail that has gone with its recording is not called handled', async () => {
  const run = { id: 'd', pending_approvals: [{ id: '1', tool_name: 'draft_external_email', preview: { details: { to: '王总', subject: '合同', preview: '附上合同' } } }] };
  let runs = [run];
  service.reset(({ method }) => (method === 'POST' ? Promise.reject(new TypeError('no network')) : Response.json({ ok: true, data: { runs } })));
  await load('gone');
  runs = [];
  expect(await decide(groups()[0]!, true)).toBe(false);
  expect(App._lastApproveError).toBe('该草稿已处理或已过期');
  // Nor is one that was on its way.
  runs = [run];
  vi.useFakeTimers();
  expect(await decideFirst(true)).toBe(false);
  vi.useRealTimers();
  runs = [];
  await load('gone');
  expect(document.querySelector('#kx-toast')!.textContent).not.toContain('处理过了');
});

test.each([
  ['the service says so', { refusal: Response.json({ ok: false, error: { code: 'GONE', message: '草稿已过期，没有发送' } }, { status: 410 }) }],
  ['its run was broken off', { status: 'aborted' }],
])('a draft that has expired is not called handled, and keeps what its user has written: %s', async (_, { refusal, status }: { refusal?: Response; status?: string }) => {
  const run = { id: 'e', pending_approvals: [{ id: '1', tool_name: 'draft_external_email', preview: { details: { to: '王总', subject: '样品', preview: '附上样品' } } }] };
  let runs = [run];
  const list = () => Response.json({ ok: true, data: { runs } });
  service.reset(({ method }) => {
    if (method !== 'POST') return list();
    runs = [{ ...run, pending_approvals: [] }];
    return refusal!;
  });
  await load('late');
  editText(groups()[0]!, '我自己写的');
  if (status) runs = [Object.assign({}, run, { status, pending_approvals: [] })];
  expect(await decide(groups()[0]!, true)).toBe(false);
  expect(App._lastApproveError).toMatch(/过期/);
  expect(localStorage.getItem('kx_mem_typed_v1')).toContain('我自己写的');
});
