/*
 * Runs `fetchJson` against a stubbed `fetch` to pin down which failures are tried again, when, and
 * what the caller gets in the end. The table runs on a fake clock, which is taken back after each
 * test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { fetchJson } from './fetch-json';
import { KestroTimeoutError } from './timeouts';
import { userLeaves } from './user-change';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// 0 stands for a connection that fails, -1 for one that stays silent.
test.each([
  [[503, 503, 200], undefined, 200, [0, 400, 1200]],
  [[503, 0, 503], undefined, 503, [0, 400, 1200]],
  [[404], undefined, 404, [0]],
  [[429], undefined, 429, [0]],
  [[500], 0, 500, [0]],
  [[503, 0], 1, 'failed', [0, 400]],
  [[-1, 200], undefined, 'failed', [0]],
])('answers %j with %s retries give %s', async (answers, retries, outcome, sentAt) => {
  vi.useFakeTimers({ now: 0 });
  const times: number[] = [];
  vi.stubGlobal('fetch', async () => {
    const status = answers[times.push(Date.now()) - 1]!;
    if (status === -1) throw new KestroTimeoutError(30_000);
    if (status === 0) throw new TypeError('no connection');
    return new Response(null, { status });
  });
  const reading = fetchJson('/x', retries).then(({ status }) => status, () => 'failed');
  // Runs through the pauses of 400 and 800 ms, hence requests at 0, 400 and 1200.
  await vi.runAllTimersAsync();
  expect(await reading).toBe(outcome);
  expect(times).toEqual(sentAt);
});

test('a failed read isn’t repeated for the next user', async () => {
  const asked = vi.fn(async () => {
    // The user changes after `fetchJson` has taken its signal: a 503 would allow a retry, but the
    // check after the pause throws.
    userLeaves();
    return new Response(null, { status: 503 });
  });
  vi.stubGlobal('fetch', asked);
  await expect(fetchJson('/x')).rejects.toThrow();
  expect(asked).toHaveBeenCalledTimes(1);
});
