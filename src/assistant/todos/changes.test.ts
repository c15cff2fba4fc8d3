import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { emit } from '../../core';
import type { TodoChange } from '../../core/todos';
import { patchedFetch } from '../../net/request';
import { changeTodo, tickTodo } from './changes';

test('ticking a todo whose recording was deleted on another device says so', async () => {
  window.fetch = patchedFetch as typeof fetch;
  service.reset(() => Response.json({ ok: false, error: { code: 'NOT_FOUND' } }, { status: 404 }));
  // The record_id matters: without one, changeTodo shows its general failure text and doesn't look
  // for the reason.
  await tickTodo({ id: 't', record_id: 'r', title: '报价' });
  expect(document.querySelector('#kx-toast')?.textContent).toBe('这条录音已经在别处删除了');
});

test('"undo" reopens the todo that was ticked last, whatever the order of the replies', async () => {
  window.fetch = patchedFetch as typeof fetch;
  // Holds each reply back under the id in its URL, so that the test chooses the order in which
  // they arrive.
  const replies: { [id: string]: () => void } = {};
  service.reset(({ url }) => new Promise((resolve) => {
    replies[/todos\/(\w+)/.exec(url)?.[1] ?? ''] = () => resolve(Response.json({ ok: true }));
  }));
  const tick = (id: string) => tickTodo({ id, title: id });
  // Until the request has been made there is no such function, and the call throws; waitFor tries
  // again until it succeeds.
  const reply = (id: string) => vi.waitFor(() => replies[id]!());
  const undo = () => document.querySelector<HTMLElement>('[data-od-undo]');
  const first = tick('first');
  await reply('first');
  await first;
  expect(undo()).not.toBeNull();
  // Neither tick is awaited. Each calls nextUndo before its request, so the first offer is gone
  // while both replies are still due.
  const others = ['second', 'last'].map(tick);
  expect(undo(), 'it would reopen the first one').toBeNull();
  // The reply to the earlier tick comes last, and must not take the offer over.
  for (const id of ['last', 'second']) await reply(id);
  await Promise.all(others);
  undo()!.click();
  await vi.waitFor(() => expect(service.to('/last/status').at(-1)?.body).toEqual({ status: 'open' }));
});

test('a deleted todo ends the offer to undo an earlier tick, an assigned one doesn’t', async () => {
  window.fetch = patchedFetch as typeof fetch;
  service.reset(() => Response.json({ ok: true }));
  const undo = () => document.querySelector('[data-od-undo]');
  await tickTodo({ id: 'ticked', title: '报价' });
  // Without a status in the change, nextUndo isn't called and the earlier offer stays.
  await changeTodo({ id: 'other', title: '合同' }, { owner: '我' }, '已指给自己');
  expect(undo()).not.toBeNull();
  await changeTodo({ id: 'other', title: '合同' }, { status: 'deleted' }, '已删除');
  expect(undo(), 'above 已删除, it would reopen the ticked one').toBeNull();
});

test('opened minutes end the offer to undo a tick, also one that is still to come: it would seem to be about their todos', async () => {
  window.fetch = patchedFetch as typeof fetch;
  service.reset(() => Response.json({ ok: true }));
  const openMinutes = () => emit('view-entered', { view: 'summary', previous: 'todohub', returning: false, isOther: true });
  const undo = () => document.querySelector('[data-od-undo]');
  await tickTodo({ id: 'ticked', title: '报价' });
  expect(undo()).not.toBeNull();
  openMinutes();
  expect(undo()).toBeNull();
  // Not awaited, so that the minutes open between the request and its reply.
  const tick = tickTodo({ id: 'other', title: '合同' });
  openMinutes();
  await tick;
  expect(undo()).toBeNull();
});

test('an "undo" that fails late names its todo, and leaves the offer for the one that was ticked meanwhile', async () => {
  window.fetch = patchedFetch as typeof fetch;
  let fail = () => {};
  // Ticks succeed at once; the request to reopen hangs until the test calls fail.
  service.reset(({ body }) => (body as TodoChange).status === 'done'
    ? Response.json({ ok: true })
    : new Promise((resolve) => (fail = () => resolve(Response.json({ ok: false }, { status: 500 })))));
  await tickTodo({ id: 'ticked', title: '报价' });
  document.querySelector<HTMLElement>('[data-od-undo]')!.click();
  await tickTodo({ id: 'other', title: '合同' });
  fail();
  await expect.poll(() => document.querySelector('#kx-toast')?.textContent).toBe('「报价」操作失败，请重试');
  expect(document.querySelector('.od-undo')?.textContent).toBe('已完成撤销');
});
