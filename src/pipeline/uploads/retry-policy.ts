import { classifyError } from '../../core';
import { ServiceError } from '../../net';
import type { StoredUpload } from './offline-store';

// When a failed upload is tried again, and when it is not.

export const MAX_TRIES = 8;
const FIRST_DELAY_MS = 30_000;
const LONGEST_DELAY_MS = 30 * 60_000;
const MANUAL_COOLDOWN_MS = 5 * 60_000;
/** Longest message that is kept. */
const MESSAGE_LENGTH = 200;

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** The message, with the code that says more than the words do. */
export function reasonOf(error: unknown): string {
  const code = error instanceof ServiceError && error.code;
  return code ? `${code}: ${messageOf(error)}` : messageOf(error);
}

/** What a failed upload says of the recording, and of the others that wait. */
export type Verdict =
  /** It would be refused however often it is sent. */
  | 'final'
  /** A gateway lets nothing so large through until its operator changes that. Smaller ones pass. */
  | 'blocked'
  /** The account is refused, until its user has done something about it: each try would only send a whole recording in vain. */
  | 'account'
  /** Too many requests in a minute, for the others too. */
  | 'throttled'
  /** The service may take it next time. */
  | 'passing'
  /** Nothing of the service itself: while it is being replaced or out of reach, a gateway answers with pages of any status. */
  | 'unheard';

/** The limit comes with any status. */
const THROTTLED = /QUOTA_RATE_LIMITED|exceeded\s*\d+\s*req\s*\/?\s*min|请求(过于)?频繁|too many requests/i;
const TOO_LONG = /RATE_LIMITED|超出系统处理范围|单条时长上限|单条大小上限/i;
/** A subscription that has ended, a right that is missing, a quota that is used up. */
const ACCOUNT = [402, 403, 429];
/** An ended sign-in, a time-out. */
const PASSING = [401, 408, 419];

export function verdictOf(error: unknown): Verdict {
  const { status, isRefusal } = error instanceof ServiceError ? error : { status: 0, isRefusal: false };
  if (status === 413) return isRefusal ? 'final' : 'blocked';
  if (THROTTLED.test(reasonOf(error))) return 'throttled';
  if (isRefusal && (TOO_LONG.test(reasonOf(error)) || classifyError(reasonOf(error)) === 'asr-empty')) return 'final';
  if (!isRefusal || status >= 500) return 'unheard';
  if (ACCOUNT.includes(status)) return 'account';
  return status >= 400 && status < 429 && !PASSING.includes(status) ? 'final' : 'passing';
}

/** Whether such a failure ends the trying: for good, or until the user wants it again. */
export function stopAfter(verdict: Verdict): 'terminal' | 'stopped' | undefined {
  if (verdict === 'final') return 'terminal';
  return verdict === 'account' || verdict === 'blocked' ? 'stopped' : undefined;
}

/** Earlier versions also took a gateway's page for a final refusal, and stored one about the size as 文件过大. */
export function isStoppedForGood({ terminal, lastError = '' }: Pick<StoredUpload, 'terminal' | 'lastError'>): boolean {
  return terminal === true && !/^文件过大$|^HTTP \d+($| — (?!\{))/.test(lastError);
}

/** Seconds that the service asks to wait, when the message carries them. */
function retryAfterSec(message: string): number | undefined {
  const found = /retry-after\s*[:=]\s*(\d+)/i.exec(message);
  return found ? Math.min(300, Math.max(1, Number(found[1]))) : undefined;
}

export function firstRetryAt(now: number): number {
  return now + FIRST_DELAY_MS;
}

export const cutMessage = (message: string) => message.slice(0, MESSAGE_LENGTH);

/** What a failed attempt changes on its item. While nothing is heard of the service, the last try isn't used up. */
export function afterFailure(item: Pick<StoredUpload, 'retries' | 'maxRetries' | 'failed'>, error: unknown, now: number, isHeard = true): Pick<StoredUpload, 'retries' | 'failed' | 'terminal' | 'nextRetryAt'> {
  const most = item.maxRetries ?? MAX_TRIES;
  const retries = Math.min(item.retries + 1, isHeard ? most : most - 1);
  const stopped = stopAfter(verdictOf(error));
  const terminal = stopped === 'terminal';
  const message = messageOf(error);
  const attempt = { retries, lastError: cutMessage(message), lastAttemptAt: now };
  // The user may have stopped it while it was being sent.
  if (stopped || item.failed || retries >= most) return { ...attempt, failed: true, terminal, nextRetryAt: 0 };
  const backOff = Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS * 2 ** (retries - 1));
  return { ...attempt, nextRetryAt: now + Math.min(backOff, (retryAfterSec(message) ?? Infinity) * 1000) };
}

/** A time further ahead than the longest pause was written before the phone's clock was set back. */
export function isDue({ failed, nextRetryAt }: Pick<StoredUpload, 'failed' | 'nextRetryAt'>, now: number): boolean {
  return !failed && (nextRetryAt <= now || nextRetryAt > now + LONGEST_DELAY_MS);
}

export type RetryRefusal = { ok: false; reason: 'terminal'; lastError: string } | { ok: false; reason: 'cooldown'; waitSec: number };

/** Why the user's wish to send an item now is refused; null when it isn't. */
export function refuseRetry(item: StoredUpload, now: number): RetryRefusal | null {
  if (isStoppedForGood(item)) return { ok: false, reason: 'terminal', lastError: item.lastError ?? '' };
  const rest = (item.lastAttemptAt ?? -Infinity) + MANUAL_COOLDOWN_MS - now;
  return rest > 0 && rest <= MANUAL_COOLDOWN_MS ? { ok: false, reason: 'cooldown', waitSec: Math.ceil(rest / 1000) } : null;
}

/** A manual retry gives two tries back, never all: each one sends the whole recording. */
export function revived(item: StoredUpload) {
  return { failed: false, terminal: false, retries: Math.max(0, item.retries - 2), nextRetryAt: 0, lastError: '' };
}
