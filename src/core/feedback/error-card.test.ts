/*
 * Drives the error card through a real DOM, with `fetch` replaced by a stub that records each URL
 * and answers with the shared `reply`. Tests open cards with `showError`, press buttons by label
 * and check callbacks, toasts and requests. `calls` and `reply` aren't reset between tests, so the
 * order of the tests matters.
 */
import { beforeEach, expect, test, vi } from 'vitest';

let reply = { ok: false };
const calls: string[] = [];
window.fetch = async (input) => {
  calls.push(String(input));
  return Response.json(reply);
};
/**
 * Imported dynamically because static imports are hoisted: they would run before the stub for
 * `fetch` is in place.
 */
const { App } = await import('../app');
const { showError } = await import('./error-card');
const { closeTopOverlay } = await import('../places/close-top-overlay');
const { toast } = await import('../ui/toast');

/** A card that has been closed fades for a moment; the last one is the one on screen. */
const card = () => [...document.querySelectorAll<HTMLElement>('.error-card')].at(-1)!;
const press = (label: string) => [...card().querySelectorAll('button')].find(({ textContent }) => textContent === label)!.click();
const reprocessed = () => calls.filter((url) => url.endsWith('/reprocess')).length;

beforeEach(() => {
  // Without an active record, the default retry returns before it sends a request.
  App.activeRecord = { id: 'r1' };
  App.activeId = 'r1';
});

test('only the visible error card calls back, and only once', () => {
  const said: string[] = [];
  showError('network', { onClose: () => said.push('first closed') });
  showError('asr-failed', { onClose: () => said.push('closed'), onPrimary: () => said.push('chosen') });
  press('重试整理');
  expect(said).toEqual(['chosen']);
  expect(reprocessed()).toBe(0);
});

test.each([
  ['close an error card', undefined, 1],
  ['don’t close one that has to be answered', false, 0],
] as const)('the back key and a tap beside it %s', (_, dismissible, closings) => {
  for (const leave of [closeTopOverlay, () => card().parentElement!.click()]) {
    const onClose = vi.fn();
    showError('stale', { dismissible, onClose });
    // Else the back key would go on to the page beneath.
    expect(leave()).not.toBe(false);
    expect(onClose).toHaveBeenCalledTimes(closings);
    // A card that must be answered is still open here, so its button makes the one call; in the
    // other row the call has already happened.
    if (!closings) press('关闭');
    expect(onClose).toHaveBeenCalledTimes(1);
  }
});

test('an error card doesn’t claim that a lost recording is kept, and has one button if that only closes it', () => {
  showError('network', { preserved: false, subOverride: '<b>没能保存</b>' });
  expect(card().textContent).toContain('<b>没能保存</b>');
  expect(card().textContent).not.toContain('原音已保留');
  showError('throttled');
  expect(card().querySelectorAll('button')).toHaveLength(1);
});

test('an error card hides the toast of an earlier success', () => {
  toast('已保存');
  showError('stop-fail');
  expect(document.querySelector('#kx-toast.show')).toBeNull();
});

test('a retry that the service refuses shows the error card again; an accepted one reads the recording', async () => {
  const read = () => calls.filter((url) => url.endsWith('/records/r1'));
  showError('asr-failed');
  const first = card();
  press('重试整理');
  // The refusal arrives as a body with status 200. `reprocess` has to throw on it, which skips the
  // refresh and opens a new card.
  await vi.waitFor(() => expect(card()).not.toBe(first));
  expect(read()).toEqual([]);
  reply = { ok: true };
  press('重试整理');
  await vi.waitFor(() => expect(read()).toHaveLength(1));
  // One refused and one accepted press; an earlier test that requested reprocessing would raise
  // this count.
  expect(reprocessed()).toBe(2);
});

test('where the app’s settings can’t be opened, the card about a blocked microphone tells what to do', () => {
  showError('mic-blocked');
  press('去开启');
  expect(document.querySelector('#kx-toast.show')?.textContent).toContain('请在系统设置开启');
});
