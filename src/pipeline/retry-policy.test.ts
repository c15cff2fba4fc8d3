/*
 * Pins down the rules for failed uploads as pure calculations on a queue item, a message and a
 * given time, without timers or network. Messages come both as raw HTTP replies and as the
 * service's own words, since the policy reads status, code and waiting time out of the text.
 */
import { expect, test } from 'vitest';
import type { OfflineUpload } from './offline-store';
import { afterFailure, isTerminal, refuseRetry } from './retry-policy';

const item = (fields: Partial<OfflineUpload> = {}) =>
  ({ id: 1, type: 'native', payload: {}, retries: 0, maxRetries: 8, nextRetryAt: 0, createdAt: 0, ...fields }) as OfflineUpload;
/**
 * The attempt fails at 1000 ms, so a next try at 31,000 ms gives 31 - 1 = 30 seconds.
 */
const delaySec = (message: string, retries = 0) => afterFailure(item({ retries }), message, 1000).nextRetryAt / 1000 - 1;

test.each([
  ['HTTP 413', true],
  ['HTTP 418 — teapot', true],
  ['HTTP 419', false],
  ['HTTP 500 — <html>', false],
  ['HTTP 502', false],
  // A night offline ends with an expired sign-in, which the next attempt renews.
  ['HTTP 401 — {"ok":false}', false],
  ['HTTP 408', false],
  ['HTTP 429 — <html>Slow down</html>', false],
  ['HTTP 429 — {"error":{"code":"QUOTA_RATE_LIMITED","message":"exceeded 200 req/min"}}', false],
  ['HTTP 429 — {"error":{"code":"RATE_LIMITED","message":"文件超出系统处理范围：单条时长上限 300 分钟"}}', true],
  ['请求过于频繁', false],
  ['Failed to fetch', false],
])('%s is final: %s', (message, final) => {
  expect(isTerminal(message)).toBe(final);
});

test('the pause doubles up to half an hour, and the eighth failure stops', () => {
  // The seventh value would be 30 * 2^6 = 1920 seconds, but the cap of 30 minutes makes it 1800.
  expect([0, 1, 2, 3, 4, 5, 6].map((retries) => delaySec('HTTP 500', retries))).toEqual([30, 60, 120, 240, 480, 960, 1800]);
  expect(afterFailure(item({ retries: 7 }), 'HTTP 500', 0)).toMatchObject({ failed: true, terminal: false });
});

test('the service may shorten the pause, not lengthen it', () => {
  expect(delaySec('HTTP 429 — {"error":{"code":"QUOTA_RATE_LIMITED","retryAfter":6}}')).toBe(6);
  // A wait of 0 is raised to one second.
  expect(delaySec('请求过于频繁 (retry-after: 0)')).toBe(1);
  // 900 is first cut to 300, and then the shorter back-off of 30 wins.
  expect(delaySec('请求过于频繁 (retry-after: 900)')).toBe(30);
});

test('a recording that the user stopped while it was being sent stays stopped', () => {
  expect(afterFailure(item({ failed: true }), 'HTTP 500', 0)).toMatchObject({ failed: true, terminal: false });
});

test('a manual retry waits five minutes after the last attempt and never revives a final refusal', () => {
  expect(refuseRetry(item({ lastAttemptAt: 0 }), 120_000)).toEqual({ ok: false, reason: 'cooldown', waitSec: 180 });
  expect(refuseRetry(item({ terminal: true, lastError: '太长' }), 1e9)).toEqual({ ok: false, reason: 'terminal', lastError: '太长' });
  // Without an earlier attempt there is no cooldown, even at time 0.
  expect(refuseRetry(item(), 0)).toBeNull();
});
