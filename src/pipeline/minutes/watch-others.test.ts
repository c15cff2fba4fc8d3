import { afterEach, expect, test, vi } from 'vitest';
import { App, define, emit } from '../../core';
import { watchOthers } from './watch-others';

afterEach(() => void vi.useRealTimers());

test('the list is read again until the recording of another device is finished', async () => {
  vi.useFakeTimers();
  const states = [true, true, false];
  const loadList = vi.fn(async () => {
    App.records = [{ id: 'of another device', metadata: { asr_pending: states.shift() } }];
    emit('records-changed', {});
  });
  define({ loadList });
  watchOthers();
  await loadList();
  await vi.advanceTimersByTimeAsync(300_000);
  expect(loadList).toHaveBeenCalledTimes(3);
});
