import { expect, test } from 'vitest';
import { ServiceError } from '../../net';
import type { OfflineUpload } from './offline-store';
import { afterFailure, isDue, isStoppedForGood, refuseRetry, verdictOf } from './retry-policy';
import { refusalOf } from './send';

const item = (fields: Partial<OfflineUpload> = {}) =>
  ({ id: 1, type: 'native', payload: {}, retries: 0, maxRetries: 8, nextRetryAt: 0, createdAt: 0, ...fields }) as OfflineUpload;
const gateway = (status: number) => new ServiceError(`HTTP ${status}`, status);
const refusal = (status: number, code = '', message = '不行') => new ServiceError(message, status, code);
const delaySec = (error: unknown, retries = 0) => afterFailure(item({ retries }), error, 1000).nextRetryAt / 1000 - 1;

test.each([
  ['a recording that is too large', refusal(413), 'final'],
  ['a recording that is too long', refusal(429, 'RATE_LIMITED', '文件超出系统处理范围：单条时长上限 300 分钟'), 'final'],
  ['a gateway that lets nothing so large through', gateway(413), 'blocked'],
  ['a quota that is used up', refusal(429, 'QUOTA_EXCEEDED', '本月额度已用完'), 'account'],
  ['a missing permission', refusal(403, 'FORBIDDEN', 'permission denied'), 'account'],
  ['a limit of requests', refusal(429, 'QUOTA_RATE_LIMITED', 'exceeded 200 req/min'), 'throttled'],
  // A night offline ends with an expired sign-in, which the next attempt renews.
  ['an expired sign-in', refusal(401), 'passing'],
  ['a page of a gateway without the service', gateway(404), 'unheard'],
  ['a gateway that asks for money', gateway(402), 'unheard'],
  ['a gateway that speaks of itself in JSON', refusalOf({ ok: false, error: 'Not Found' as never }, 404), 'unheard'],
  ['a fault of the service', refusal(500), 'unheard'],
  ['no network', new TypeError('Failed to fetch'), 'unheard'],
])('%s: %s', (_, error, verdict) => {
  expect(verdictOf(error)).toBe(verdict);
});

test('what an earlier version stopped for a page of a gateway can be sent', () => {
  const stopped = (lastError: string) => isStoppedForGood({ terminal: true, lastError });
  expect(['HTTP 404', 'HTTP 404 — <html>', '文件过大', 'HTTP 413 — {"ok":false}', '太长'].map(stopped)).toEqual([false, false, false, true, true]);
});

test('what only the user can change is not tried again before, and then at a touch', () => {
  const ended = item({ ...afterFailure(item(), refusal(402, 'PAYMENT_REQUIRED', '会员已到期'), 0) });
  expect(ended).toMatchObject({ failed: true, terminal: false, lastError: '会员已到期' });
  expect(refuseRetry(ended, 300_000)).toBeNull();
});

test('the pause doubles up to half an hour, and the eighth failure stops', () => {
  expect([0, 1, 2, 3, 4, 5, 6].map((retries) => delaySec(gateway(500), retries))).toEqual([30, 60, 120, 240, 480, 960, 1800]);
  expect(afterFailure(item({ retries: 7 }), gateway(500), 0)).toMatchObject({ failed: true, terminal: false });
});

test('the service may shorten the pause, not lengthen it', () => {
  expect(delaySec(refusal(429, 'QUOTA_RATE_LIMITED', '慢一点 (retry-after: 6)'))).toBe(6);
  expect(delaySec(new Error('请求过于频繁 (retry-after: 0)'))).toBe(1);
  expect(delaySec(new Error('请求过于频繁 (retry-after: 900)'))).toBe(30);
});

test('a recording that the user stopped while it was being sent stays stopped', () => {
  expect(afterFailure(item({ failed: true }), gateway(500), 0)).toMatchObject({ failed: true, terminal: false });
});

test('a manual retry waits five minutes after the last attempt and never revives a final refusal', () => {
  expect(refuseRetry(item({ lastAttemptAt: 0 }), 120_000)).toEqual({ ok: false, reason: 'cooldown', waitSec: 180 });
  expect(refuseRetry(item({ terminal: true, lastError: '太长' }), 1e9)).toEqual({ ok: false, reason: 'terminal', lastError: '太长' });
  expect(refuseRetry(item(), 0)).toBeNull();
});

test('a clock that was set back by a day holds nothing up', () => {
  const day = 86_400_000;
  const failed = item({ ...afterFailure(item(), gateway(500), day) });
  expect([isDue(failed, 1000), refuseRetry(failed, 1000)]).toEqual([true, null]);
});
