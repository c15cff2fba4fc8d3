/*
 * Runs the update check against a fake shell that has only `isAndroid` and `checkUpdate`. Storage,
 * mock and pending update are reset before each test, so no earlier check holds one back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { checkForUpdate } from './update-check';

const checkUpdate = vi.fn();

beforeEach(() => {
  // The faked clock stands still too: two checks in a row are 0 ms apart, well inside the pause.
  vi.useFakeTimers();
  localStorage.clear();
  checkUpdate.mockReset();
  window.KestroNative = { isAndroid: true, checkUpdate };
  window.__kxOtaPendingAuto = null;
});
afterEach(() => {
  vi.useRealTimers();
  delete window.KestroNative;
});

test('a newer version is kept for the update screen, and the shell is asked once in five minutes', async () => {
  const update = { needsUpdate: true, latest: '2.1', current: '2.0' };
  checkUpdate.mockResolvedValue(update);
  await checkForUpdate();
  await checkForUpdate();
  expect(window.__kxOtaPendingAuto).toEqual(update);
  expect(checkUpdate).toHaveBeenCalledTimes(1);
});

test('the same version with a trailing space is no update', async () => {
  checkUpdate.mockResolvedValue({ needsUpdate: true, latest: '2.0 ', current: '2.0' });
  await checkForUpdate();
  expect(window.__kxOtaPendingAuto).toBeNull();
});

test('a failed check is tried once more', async () => {
  checkUpdate.mockRejectedValue(new Error('offline'));
  await checkForUpdate();
  // Sixty seconds would hold four retries of 15 s, but a retry that fails schedules no other.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(checkUpdate).toHaveBeenCalledTimes(2);
});
