import { expect, test, vi } from 'vitest';
import { undoToast } from './undo-toast';

test('a tap that was on its way to the list beneath takes nothing back', () => {
  vi.useFakeTimers();
  undoToast('已完成', () => undefined);
  const { x, y } = document.querySelector('[data-od-undo]')!.getBoundingClientRect();
  const takesTaps = () => document.elementFromPoint(x + 2, y + 2)?.closest('.od-undo') instanceof HTMLElement;
  expect(takesTaps()).toBe(false);
  vi.advanceTimersByTime(500);
  expect(takesTaps()).toBe(true);
  vi.useRealTimers();
});
