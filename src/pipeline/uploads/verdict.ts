import { classifyError } from '../../core';
import { ServiceError } from '../../net';

// The meaning of a failed upload.

/** The number of automatic tries, and the pause after the first one. */
export const MAX_TRIES = 8;
export const FIRST_DELAY_MS = 30_000;
const MAX_MESSAGE_LENGTH = 200;

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** The message with the service's error code, by which errors are told apart. */
export function uploadError(error: unknown): string {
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
  if (THROTTLED.test(uploadError(error))) return 'throttled';
  if (isRefusal && (TOO_LONG.test(uploadError(error)) || classifyError(uploadError(error)) === 'asr-empty')) return 'final';
  if (!isRefusal || status >= 500) return 'unreachable';
  if (ACCOUNT.includes(status)) return 'account';
  return status >= 400 && status < 429 && !TEMPORARY.includes(status) ? 'final' : 'temporary';
}

/** Whether the failure ends the automatic tries: for good, or until the user retries. */
export function stopAfter(verdict: Verdict): 'terminal' | 'stopped' | undefined {
  if (verdict === 'final') return 'terminal';
  return verdict === 'account' || verdict === 'blocked' ? 'stopped' : undefined;
}

/** Whether the other uploads would fail too. */
export const concernsAll = (verdict: Verdict): boolean => verdict === 'account' || verdict === 'throttled';

/** The part of a message that is stored with its item. */
export const cutMessage = (message: string) => message.slice(0, MAX_MESSAGE_LENGTH);
