import { classifyError } from '../../core';
import { ServiceError } from '../../net';
import type { StoredUpload } from './offline-store';

// Whether and when a failed upload is tried again.

export const MAX_TRIES = 8;
const FIRST_DELAY_MS = 30_000;
const LONGEST_DELAY_MS = 30 * 60_000;
const MANUAL_COOLDOWN_MS = 5 * 60_000;
const MAX_MESSAGE_LENGTH = 200;

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** The message with the service's error code, by which errors are told apart. */
export function reasonOf(error: unknown): string {
  const code = error instanceof ServiceError && error.code;
  return code ? `${code}: ${messageOf(error)}` : messageOf(error);
}

/** The meaning of a failed upload for the recording, and for the others in the queue. */
export type Verdict =
  /** Every further try would be refused. */
  | 'final'
  /** A gateway refuses files of this size, until its operator changes the limit. Smaller ones pass. */
  | 'blocked'
  /** The account is refused until the user acts: each further try would upload a whole recording in vain. */
  | 'account'
  /** Too many requests a minute. This applies to the others too. */
  | 'throttled'
  /** The service may take it next time. */
  | 'temporary'
  /** No answer of the service itself. While it is down or being deployed, a gateway answers with pages of any status. */
  | 'unreachable';

/** The service reports this limit with any status. */
const THROTTLED = /QUOTA_RATE_LIMITED|exceeded\s*\d+\s*req\s*\/?\s*min|请求(过于)?频繁|too many requests/i;
const TOO_LONG = /RATE_LIMITED|超出系统处理范围|单条时长上限|单条大小上限/i;
/** Expired subscription, missing permission, exhausted quota. */
const ACCOUNT = [402, 403, 429];
/** Expired sign-in, timeout. */
const TEMPORARY = [401, 408, 419];

export function verdictOf(error: unknown): Verdict {
  const { status, isRefusal } = error instanceof ServiceError ? error : { status: 0, isRefusal: false };
  if (status === 413) return isRefusal ? 'final' : 'blocked';
  if (THROTTLED.test(reasonOf(error))) return 'throttled';
  if (isRefusal && (TOO_LONG.test(reasonOf(error)) || classifyError(reasonOf(error)) === 'asr-empty')) return 'final';
  if (!isRefusal || status >= 500) return 'unreachable';
  if (ACCOUNT.includes(status)) return 'account';
  return status >= 400 && status < 429 && !TEMPORARY.includes(status) ? 'final' : 'temporary';
}

/** Whether the failure ends the automatic tries: for good, or until the user retries. */
export function stopAfter(verdict: Verdict): 'terminal' | 'stopped' | undefined {
  if (verdict === 'final') return 'terminal';
  return verdict === 'account' || verdict === 'blocked' ? 'stopped' : undefined;
}

/** True for a final refusal. Earlier versions also marked a gateway's page as final, or stored it as 文件过大: those don't count. */
export function isStoppedForGood({ terminal, lastError = '' }: Pick<StoredUpload, 'terminal' | 'lastError'>): boolean {
  return terminal === true && !/^文件过大$|^HTTP \d+($| — (?!\{))/.test(lastError);
}

/** The pause that the service requests in its message, in seconds. */
function retryAfterSec(message: string): number | undefined {
  const found = /retry-after\s*[:=]\s*(\d+)/i.exec(message);
  return found ? Math.min(300, Math.max(1, Number(found[1]))) : undefined;
}

export function firstRetryAt(now: number): number {
  return now + FIRST_DELAY_MS;
}

export const cutMessage = (message: string) => message.slice(0, MAX_MESSAGE_LENGTH);

type RetryState = Pick<StoredUpload, 'retries' | 'failed' | 'terminal' | 'nextRetryAt'>;

/** The changes to an item after a failed try. While the service is unreachable, the last try is never used up. */
export function afterFailure(
  item: Pick<StoredUpload, 'retries' | 'maxRetries' | 'failed'>,
  error: unknown,
  now: number,
  countsAsTry = true,
): RetryState {
  const most = item.maxRetries ?? MAX_TRIES;
  const retries = Math.min(item.retries + 1, countsAsTry ? most : most - 1);
  const stopped = stopAfter(verdictOf(error));
  const terminal = stopped === 'terminal';
  const message = messageOf(error);
  const attempt = { retries, lastError: cutMessage(message), lastAttemptAt: now };
  // The user may have stopped the item during the upload.
  if (stopped || item.failed || retries >= most) return { ...attempt, failed: true, terminal, nextRetryAt: 0 };
  const backOff = Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS * 2 ** (retries - 1));
  return { ...attempt, nextRetryAt: now + Math.min(backOff, (retryAfterSec(message) ?? Infinity) * 1000) };
}

/** A time beyond the longest pause was stored before the phone's clock was set back: the item is due. */
export function isDue({ failed, nextRetryAt }: Pick<StoredUpload, 'failed' | 'nextRetryAt'>, now: number): boolean {
  return !failed && (nextRetryAt <= now || nextRetryAt > now + LONGEST_DELAY_MS);
}

export type RetryRefusal = { ok: false; reason: 'terminal'; lastError: string } | { ok: false; reason: 'cooldown'; waitSec: number };

/** The reason against a manual retry; null for none. */
export function refuseRetry(item: StoredUpload, now: number): RetryRefusal | null {
  if (isStoppedForGood(item)) return { ok: false, reason: 'terminal', lastError: item.lastError ?? '' };
  const rest = (item.lastAttemptAt ?? -Infinity) + MANUAL_COOLDOWN_MS - now;
  return rest > 0 && rest <= MANUAL_COOLDOWN_MS ? { ok: false, reason: 'cooldown', waitSec: Math.ceil(rest / 1000) } : null;
}

/** The changes for a manual retry. Two tries are given back, not all, for each one uploads the whole recording. */
export function revived(item: StoredUpload) {
  return { failed: false, terminal: false, retries: Math.max(0, item.retries - 2), nextRetryAt: 0, lastError: '' };
}
