/*
 * Hit-tests a point just inside the undo button under fake timers: at first the toast must not be
 * found there, after 500 ms it must.
 */
import { expect, test, vi } from 'vitest';
import { undoToast } from './undo-toast';

test('the undo toast ignores taps at first: they may be meant for the list under it', () => {
  vi.useFakeTimers();
  undoToast('已完成', () => undefined);
  const { x, y } = document.querySelector('[data-od-undo]')!.getBoundingClientRect();
  const takesTaps = () => document.elementFromPoint(x + 2, y + 2)?.closest('.od-undo') instanceof HTMLElement;
  expect(takesTaps()).toBe(false);
  vi.advanceTimersByTime(500);
  expect(takesTaps()).toBe(true);
  vi.useRealTimers();
});
