import type { StoredUpload } from './upload-store';
import { cutMessage, FIRST_DELAY_MS, MAX_TRIES, messageOf, stopAfter, verdictOf } from './verdict';

// Whether and when a failed upload is tried again.

const LONGEST_DELAY_MS = 1_800_000;
const MANUAL_COOLDOWN_MS = 300_000;

/** The pause that the service requests in its message, in seconds. */
function retryAfterSec(message: string): number | undefined {
  const found = /retry-after\s*[:=]\s*(\d+)/i.exec(message);
  return found ? Math.min(300, Math.max(1, Number(found[1]))) : undefined;
}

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
  if (item.terminal) return { ok: false, reason: 'terminal', lastError: item.lastError ?? '' };
  const rest = (item.lastAttemptAt ?? -Infinity) + MANUAL_COOLDOWN_MS - now;
  return rest > 0 && rest <= MANUAL_COOLDOWN_MS ? { ok: false, reason: 'cooldown', waitSec: Math.ceil(rest / 1000) } : null;
}

/** The changes for a manual retry. Two tries are given back, not all, for each one uploads the whole recording. */
export function revived(item: StoredUpload) {
  return { failed: false, terminal: false, retries: Math.max(0, item.retries - 2), nextRetryAt: 0, lastError: '' };
}
