import type { OfflineUpload, StoredUpload } from './offline-store';

// When a failed upload is tried again, and when it is not.

export const MAX_TRIES = 8;
const FIRST_DELAY_MS = 30_000;
const LONGEST_DELAY_MS = 30 * 60_000;
const MANUAL_COOLDOWN_MS = 5 * 60_000;
/** Longest message that is kept. */
const MESSAGE_LENGTH = 200;

/** The service's limit of requests a minute. It passes, whatever status it comes with. */
export function isThrottled(message: string): boolean {
  return /QUOTA_RATE_LIMITED|exceeded\s*\d+\s*req\s*\/?\s*min|请求(过于)?频繁|too many requests/i.test(message);
}

/**
 * A refusal that would be repeated however often the recording is sent. An expired sign-in (401), a time-out (408)
 * and a 429 that doesn't speak of the recording itself pass.
 */
export function isTerminal(message: string): boolean {
  if (isThrottled(message)) return false;
  if (/RATE_LIMITED|超出系统处理范围|单条时长上限|单条大小上限/i.test(message)) return true;
  const status = Number(/HTTP\s+(\d+)\b/i.exec(message)?.[1]);
  return status >= 400 && status <= 428 && ![401, 408, 419].includes(status);
}

/** Seconds that the service asks to wait, when the message carries them. */
function retryAfterSec(message: string): number | undefined {
  const found = /"retryAfter"\s*:\s*(\d+)/.exec(message) ?? /retry-after\s*[:=]\s*(\d+)/i.exec(message);
  return found ? Math.min(300, Math.max(1, Number(found[1]))) : undefined;
}

export function firstRetryAt(now: number): number {
  return now + FIRST_DELAY_MS;
}

export const cutMessage = (message: string) => message.slice(0, MESSAGE_LENGTH);

/** What a failed attempt changes on its item. */
export function afterFailure(item: OfflineUpload, message: string, now: number): Pick<StoredUpload, 'retries' | 'failed' | 'terminal' | 'nextRetryAt'> {
  const retries = item.retries + 1;
  const terminal = item.terminal || isTerminal(message);
  const attempt = { retries, lastError: cutMessage(message), lastAttemptAt: now, leaseOwner: '', leaseUntil: 0 };
  // The user may have stopped it while it was being sent.
  if (terminal || item.failed || retries >= (item.maxRetries ?? MAX_TRIES)) return { ...attempt, failed: true, terminal, nextRetryAt: 0 };
  const backOff = Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS * 2 ** (retries - 1));
  return { ...attempt, nextRetryAt: now + Math.min(backOff, (retryAfterSec(message) ?? Infinity) * 1000) };
}

export function isDue(item: OfflineUpload, now: number): boolean {
  return !item.failed && item.nextRetryAt <= now && (item.leaseUntil ?? 0) <= now;
}

export type RetryRefusal = { ok: false; reason: 'terminal'; lastError: string } | { ok: false; reason: 'cooldown'; waitSec: number };

/** Why the user's wish to send an item now is refused; null when it isn't. */
export function refuseRetry(item: OfflineUpload, now: number): RetryRefusal | null {
  if (item.terminal) return { ok: false, reason: 'terminal', lastError: item.lastError ?? '' };
  const rest = (item.lastAttemptAt ?? -Infinity) + MANUAL_COOLDOWN_MS - now;
  return rest > 0 ? { ok: false, reason: 'cooldown', waitSec: Math.ceil(rest / 1000) } : null;
}

/** A manual retry gives two tries back, never all: each one sends the whole recording. */
export function revived(item: OfflineUpload) {
  return { failed: false, retries: Math.max(0, item.retries - 2), nextRetryAt: 0, lastError: '' };
}
