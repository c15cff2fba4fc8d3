/*
 * Checks that rereadList folds a burst of changes into a single follow-up read, holding each list
 * load open by hand under fake timers.
 */
import { expect, test, vi } from 'vitest';
import { App } from '../core';
import { rereadList } from './reread-list';

test('changes during a slow read of the list cause one more read, after it', async () => {
  vi.useFakeTimers();
  const ends: (() => void)[] = [];
  App.loadList = () => new Promise((resolve) => ends.push(resolve));
  for (let change = 0; change < 6; change++) {
    rereadList();
    await vi.advanceTimersByTimeAsync(5000);
  }
  expect(ends).toHaveLength(1);
  ends[0]!();
  await vi.advanceTimersByTimeAsync(0);
  // The first read's pause has long run out, so the second starts at once.
  expect(ends).toHaveLength(2);
  ends[1]!();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ends).toHaveLength(2);
  vi.useRealTimers();
});
