import { afterEach, expect, test, vi } from 'vitest';
import { App, on, recordings } from '../core';
import type { NativeImportItem } from '../shell';
import { noteOrder } from './native-notes';
import { newNativeTask, sync } from './shell-importer';
import { addTask, importTasks } from './task-list';

afterEach(() => vi.restoreAllMocks());

App.loadList = async () => undefined;
let isThere = true;
window.fetch = async () => (isThere ? Response.json({ ok: true, data: { items: [] } }) : new Response('<html>Bad gateway', { status: 502 }));
noteOrder('picker');
noteOrder('card');

const look = () => sync(() => undefined);

/** Some time later, by the phone's clock. */
const pass = (ms: number) => {
  const now = Date.now() + ms;
  vi.spyOn(Date, 'now').mockImplementation(() => now);
};

test('a recording of the card whose upload has failed goes out again by itself, less and less often, and not for ever', async () => {
  const item: NativeImportItem = { id: 'card', name: '卡片.wav', size: 1, mime: '', sourceKind: 'pen', state: 'failed', errorCategory: 'upload_failed', errorMessage: 'HTTP 401' };
  const retryImportTask = vi.fn(async () => undefined);
  window.KestroNative = { listImportTasks: async () => ({ items: [item] }), retryImportTask };
  await look();
  expect(importTasks()).toMatchObject([{ state: 'upload_failed', err: '' }]);
  expect(retryImportTask).not.toHaveBeenCalled();
  for (const [minutes, tries] of [[1, 1], [0.5, 1], [1, 2], [30, 3]] as const) {
    pass(minutes * 60_000);
    await look();
    await vi.waitFor(() => expect(retryImportTask).toHaveBeenCalledTimes(tries));
    await look();
  }
  const passHours = async (hours: number) => {
    for (let hour = 0; hour < hours; hour++) {
      pass(3_600_000);
      await look();
      await look();
    }
  };
  // No night without the service uses up the last try.
  isThere = false;
  await passHours(12);
  expect(retryImportTask).toHaveBeenCalledTimes(15);
  isThere = true;
  await passHours(12);
  expect(retryImportTask).toHaveBeenCalledTimes(16);
});

test.each(['startImportTasks', 'retryImportTask'] as const)('an import that the shell doesn’t take is offered to it again by itself (%s)', async (operation) => {
  const item: NativeImportItem = { id: operation, name: '会.wav', size: 1, mime: '', state: operation === 'startImportTasks' ? 'staged' : 'failed', errorMessage: 'HTTP 401' };
  const take = vi.fn(async () => undefined).mockRejectedValueOnce(new Error('bridge error'));
  window.KestroNative = { listImportTasks: async () => ({ items: [item] }), [operation]: take };
  if (item.state === 'staged') addTask(newNativeTask(item));
  for (const tries of [1, 2]) {
    await look();
    pass(60_000);
    await look();
    await vi.waitFor(() => expect(take).toHaveBeenCalledTimes(tries));
  }
});

test('one whose upload only lost its answer is taken from the list, not sent again', async () => {
  const item: NativeImportItem = { id: 'heard', name: '会.wav', size: 1, mime: '', state: 'failed', errorMessage: 'timeout' };
  const retryImportTask = vi.fn(async () => undefined);
  window.KestroNative = { listImportTasks: async () => ({ items: [item] }), retryImportTask, cancelImportTask: async () => undefined };
  App.records = [{ id: 'made', summary: '纪要', metadata: { client_ref: 'heard' } }];
  await look();
  pass(60_000);
  await look();
  expect(importTasks().find(({ nativeId }) => nativeId === 'heard')).toMatchObject({ recId: 'made', state: 'done' });
  expect(retryImportTask).not.toHaveBeenCalled();
});

test('an import whose recording was deleted leaves no failure, though the shell still lists it', async () => {
  const item: NativeImportItem = { id: 'deleted', name: '会.wav', size: 1, mime: '', state: 'failed', recordId: 'gone', errorMessage: 'HTTP 404' };
  window.KestroNative = { listImportTasks: async () => ({ items: [item] }) };
  recordings.hide('gone', true);
  await look();
  expect(importTasks().some(({ nativeId }) => nativeId === 'deleted')).toBe(false);
});

test('a file without a name keeps nothing back of those after it', async () => {
  const items = ['nameless', 'next'].map((id) => ({ id, name: id === 'next' ? '会.wav' : undefined, state: 'transcribing', recordId: `of ${id}` }));
  window.KestroNative = { listImportTasks: async () => ({ items: items as NativeImportItem[] }) };
  await look();
  expect(importTasks().map(({ name }) => name)).toEqual(expect.arrayContaining(['recording.media', '会.wav']));
});

test('all that the shell has imported in months is taken in at once', async () => {
  const items = Array.from({ length: 300 }, (_, index): NativeImportItem => ({ id: `old-${index}`, name: '旧.wav', size: 1, mime: '', state: 'done', recordId: `r${index}` }));
  window.KestroNative = { listImportTasks: async () => ({ items }) };
  const told = vi.fn();
  on('imports-changed', told);
  await look();
  expect(importTasks().filter(({ nativeId, state }) => nativeId.startsWith('old') && state === 'done')).toHaveLength(300);
  expect(told).toHaveBeenCalledTimes(1);
  // It looks every two seconds.
  await look();
  const read = vi.spyOn(Storage.prototype, 'getItem');
  const parse = vi.spyOn(JSON, 'parse');
  await look();
  expect(read.mock.calls.length).toBeLessThan(50);
  expect(parse.mock.calls.filter(([text]) => text?.length > 10_000)).toHaveLength(0);
});
