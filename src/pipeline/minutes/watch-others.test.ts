import { afterEach, expect, test, vi } from 'vitest';
import { App, define, emit } from '../../core';
import { watchOthers } from './watch-others';

afterEach(() => void vi.useRealTimers());

test('the list is read again until the recording of another device is finished, ever more rarely for one that is stuck', async () => {
  vi.useFakeTimers();
  const created_at = new Date().toISOString();
  let updated_at = created_at;
  let isPending = true;
  const loadList = vi.fn(async () => {
    App.records = [{ id: 'of another device', created_at, updated_at, metadata: { asr_pending: isPending } }];
    emit('records-changed', {});
  });
  define({ loadList });
  watchOthers();
  await loadList();
  const readsIn = async (minutes: number) => {
    loadList.mockClear();
    await vi.advanceTimersByTimeAsync(minutes * 60_000);
    return loadList.mock.calls.length;
  };
  expect([await readsIn(2), await readsIn(118), await readsIn(60)]).toEqual([8, expect.closeTo(45, -1), 12]);
  // It is transcribed again.
  updated_at = new Date().toISOString();
  await loadList();
  expect(await readsIn(2)).toBe(8);
  isPending = false;
  expect([await readsIn(60), await readsIn(60)]).toEqual([1, 0]);
});
