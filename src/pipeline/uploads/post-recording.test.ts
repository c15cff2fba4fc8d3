/*
 * Runs postRecording against a fake XMLHttpRequest that reports all bytes as sent at once, then
 * answers later. Fake timers carry both the stall watch and that answer, so whichever comes first
 * decides the result.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { postRecording } from './post-recording';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['a long recording may take minutes after its last progress', 90_000_000, 900, '{"ok":true}'],
  ['a stalled short one is aborted', 20_000, 200, '上传超时'],
])('%s', async (_, bytes, answeredAfterSec, expected) => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] });
  vi.stubGlobal('XMLHttpRequest', class {
    upload: { onprogress?: (event: { loaded: number; total: number }) => void } = {};
    onload?: () => void;
    onabort?: () => void;
    status = 200;
    responseText = '{"ok":true}';
    open() {}
    setRequestHeader() {}
    abort = () => this.onabort?.();
    send() {
      // The limit after this report is 180 s plus at most 4,194,304 bytes at 4000 per second. The
      // long recording gets about 1229 s, beyond its answer at 900 s; the short one gets 185 s and
      // is aborted before 200 s.
      this.upload.onprogress!({ loaded: bytes, total: bytes });
      setTimeout(() => this.onload?.(), answeredAfterSec * 1000);
    }
  });
  // Both outcomes become a string here, before the time advances, so the abort's rejection already
  // has a handler.
  const answer = postRecording(new FormData()).then(({ body }) => body, (error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(1000 * 1000);
  expect(await answer).toBe(expected);
});
