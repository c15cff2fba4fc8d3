/*
 * Checks how an upload error becomes a verdict, and how that verdict and the count of tries become
 * the next state of a queue item. The functions for retries take the time as an argument, so no
 * clock is faked: small numbers stand for the moments of failure and retry. Several tests spread
 * the result of afterFailure over an item, as the queue would hold it, and pass that on to isDue
 * or refuseRetry.
 */
import { expect, test } from 'vitest';
import { ServiceError } from '../../net';
import type { QueuedUpload } from './upload-store';
import { createdRecord } from './created-record';
import { afterFailure, isDue, refuseRetry } from './retry-policy';
import { verdictOf } from './verdict';

/**
 * The cast allows items without an owner or a real payload: the retry rules read only the fields
 * about tries, times and errors.
 */
const item = (fields: Partial<QueuedUpload> = {}) =>
  ({ id: 1, type: 'native', payload: {}, retries: 0, maxRetries: 8, nextRetryAt: 0, createdAt: 0, ...fields }) as QueuedUpload;
const gateway = (status: number) => new ServiceError(`HTTP ${status}`, status);
const refusal = (status: number, code = '', message = '不行') => new ServiceError(message, status, code);
/**
 * Sends a raw reply through createdRecord and hands back what it throws, so that the verdict is
 * checked on the error that a real body leads to.
 */
const failureOf = (status: number, body: string) => {
  try {
    return createdRecord({ status, body });
  } catch (error) {
    return error;
  }
};
/**
 * The failure happens at 1000 ms, and the subtracted 1 takes that second off again: a next try at
 * 31,000 ms gives 30.
 */
const delaySec = (error: unknown, retries = 0) => afterFailure(item({ retries }), error, 1000).nextRetryAt / 1000 - 1;

// The status alone doesn't decide. A 413 is final or blocked, and a 429 is final, account or
// throttled, depending on the message and the code.
test.each([
  ['a recording that is too large', refusal(413), 'final'],
  ['a recording that is too long', refusal(429, 'RATE_LIMITED', '文件超出系统处理范围：单条时长上限 300 分钟'), 'final'],
  ['a gateway’s size limit', gateway(413), 'blocked'],
  ['an exhausted quota', refusal(429, 'QUOTA_EXCEEDED', '本月额度已用完'), 'account'],
  ['a missing permission', refusal(403, 'FORBIDDEN', 'permission denied'), 'account'],
  ['a limit of requests', refusal(429, 'QUOTA_RATE_LIMITED', 'exceeded 200 req/min'), 'throttled'],
  // Usual after a night offline. The next try renews it.
  ['an expired sign-in', refusal(401), 'temporary'],
  ['a gateway’s 404 page', gateway(404), 'unreachable'],
  ['a gateway’s 402 page', gateway(402), 'unreachable'],
  ['a gateway’s own JSON error', failureOf(404, '{"error":"Not Found"}'), 'unreachable'],
  ['another gateway’s', failureOf(404, '{"message":"no Route matched"}'), 'unreachable'],
  ['a gateway’s limit of requests', failureOf(429, '{"error":{"message":"API rate limit exceeded"}}'), 'throttled'],
  ['a fault of the service', refusal(500), 'unreachable'],
  ['no network', new TypeError('Failed to fetch'), 'unreachable'],
])('a failed upload because of %s: %s', (_, error, verdict) => {
  expect(verdictOf(error)).toBe(verdict);
});

test('a refused account isn’t tried again automatically, and at once by the user', () => {
  const ended = item({ ...afterFailure(item(), refusal(402, 'PAYMENT_REQUIRED', '会员已到期'), 0) });
  expect(ended).toMatchObject({ failed: true, terminal: false, lastError: '会员已到期' });
  // The attempt was at 0, so after exactly 300 s the rest of the cooldown is 0, which no longer
  // refuses.
  expect(refuseRetry(ended, 300_000)).toBeNull();
});

test('the pause doubles up to half an hour, and the eighth failure stops', () => {
  // The count is raised before the pause is computed: 6 becomes 7, and 30 s * 2^6 = 1920 s is cut
  // to 1800 s.
  expect([0, 1, 2, 3, 4, 5, 6].map((retries) => delaySec(gateway(500), retries))).toEqual([30, 60, 120, 240, 480, 960, 1800]);
  expect(afterFailure(item({ retries: 7 }), gateway(500), 0)).toMatchObject({ failed: true, terminal: false });
});

test('the service can shorten the pause, but not extend it', () => {
  // The pause is read from the message text, and the shorter of it and the back-off wins. A
  // request for 0 s is raised to 1 s; one for 900 s is cut to 300 s, and then loses to the first
  // back-off of 30 s.
  expect(delaySec(refusal(429, 'QUOTA_RATE_LIMITED', '慢一点 (retry-after: 6)'))).toBe(6);
  expect(delaySec(new Error('请求过于频繁 (retry-after: 0)'))).toBe(1);
  expect(delaySec(new Error('请求过于频繁 (retry-after: 900)'))).toBe(30);
});

test('a recording that the user stopped while it was being sent stays stopped', () => {
  // By its count, 1 of 8, this item would get another try; the flag set during the upload prevents
  // that.
  expect(afterFailure(item({ failed: true }), gateway(500), 0)).toMatchObject({ failed: true, terminal: false });
});

test('a manual retry waits five minutes after the last attempt and never revives a final refusal', () => {
  expect(refuseRetry(item({ lastAttemptAt: 0 }), 120_000)).toEqual({ ok: false, reason: 'cooldown', waitSec: 180 });
  expect(refuseRetry(item({ terminal: true, lastError: '太长' }), 1e9)).toEqual({ ok: false, reason: 'terminal', lastError: '太长' });
  // Without an earlier attempt there is no cooldown, even at time 0.
  expect(refuseRetry(item(), 0)).toBeNull();
});

test('a clock set back by a day doesn’t delay a retry', () => {
  const day = 86_400_000;
  // The next try is stored for 30 s after the end of day one, while the clock now shows 1 s. That
  // is further ahead than any pause can be, so the item is due; the cooldown's rest exceeds five
  // minutes and is ignored likewise.
  const failed = item({ ...afterFailure(item(), gateway(500), day) });
  expect([isDue(failed, 1000), refuseRetry(failed, 1000)]).toEqual([true, null]);
});
