/*
 * Checks the slow and failing ways of saving a file: a late download, a shell that stays silent,
 * and content that reads as empty. Fake timers skip the long waits.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { downloadFile, saveFile } from './save-file';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  delete window.Capacitor;
});

test('a file can still be read when the user takes a while to allow its download', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  let address = '';
  // Keeps the browser from downloading and notes the blob's address instead.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    address = this.href;
  });
  downloadFile(new Blob(['minutes']), 'minutes.md');
  // 30 seconds is within the 60 that the address lives.
  vi.advanceTimersByTime(30_000);
  expect(await (await fetch(address)).text()).toBe('minutes');
});

test('a shell that never answers counts as a failure, so that the user can try again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const write = vi.fn(() => new Promise<never>(() => undefined));
  window.Capacitor = { Plugins: { KestroNative: { saveFile: write } } };
  const saved = saveFile(new Blob(['minutes']), 'minutes.md').then(() => 'saved', () => 'failed');
  // The file is read as base64 before the time limit starts, so the clock may move only after this
  // call.
  await vi.waitFor(() => expect(write).toHaveBeenCalled());
  // Five minutes exceeds the limit of two.
  vi.advanceTimersByTime(5 * 60_000);
  expect(await saved).toBe('failed');
});

test('a file that the browser can’t hand to the shell counts as a failure: it would be saved empty', async () => {
  const write = vi.fn();
  window.Capacitor = { Plugins: { KestroNative: { saveFile: write } } };
  // Browsers return as little of a file of 410 MB.
  await expect(saveFile(new Blob([]), 'meeting.wav')).rejects.toThrow();
  expect(write).not.toHaveBeenCalled();
});
