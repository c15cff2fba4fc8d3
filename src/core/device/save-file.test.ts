import { afterEach, expect, test, vi } from 'vitest';
import { downloadFile } from './save-file';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a file can still be read when the user takes a while to allow its download', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  let address = '';
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    address = this.href;
  });
  downloadFile(new Blob(['minutes']), 'minutes.md');
  vi.advanceTimersByTime(30_000);
  expect(await (await fetch(address)).text()).toBe('minutes');
});
