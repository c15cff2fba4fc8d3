import { telemetry, type Recording } from '../core';
import { loadTokens, within } from '../net';
import { withLock } from '../net/lock';
import { injected } from '../shell';
import { findUpload, storeHeld, type OfflineUpload } from './offline-store';
import { isOwn } from './owner';
import { pending } from './pending-queue';
import { changeQueued, ownQueued, removeQueued } from './queued-uploads';
import { rereadList } from './reread-list';
import { afterFailure, cutMessage, isDue, isThrottled, messageOf, refuseRetry, revived, type RetryRefusal } from './retry-policy';
import { longestUploadMs, RecorderBusy, sendUpload } from './send';

export interface ScanStats {
  trigger: string;
  candidates: number;
  claimed: number;
  succeeded: number;
  failed: number;
  skipped: number;
  startedAt: number;
  finishedAt: number;
  elapsedMs: number;
  skippedReason?: 'network_unavailable';
}

/** What this page sent last: after its time is up, a shell may still be at it. */
let sending: { id: number; scope: AbortController } | null = null;

const lockOf = (id: number) => `kx-upload-${id}`;

/** Whoever takes a recording back doesn't want it to arrive a little later. */
export function stopSending(id: number): void {
  if (sending?.id === id) sending.scope.abort();
  // Another open page that sends it stops when it loses the lock.
  void navigator.locks?.request(lockOf(id), { steal: true }, () => undefined);
}

let scanning = false;
/** Somebody wants a recording sent that the running scan may already have passed. */
let isWanted = false;
let lastScan: ScanStats | null = null;

export const lastScanStats = () => lastScan;

/** Sends what is due, one after another. While a scan runs, another one only answers with the last result. */
export async function scan(trigger: string): Promise<ScanStats | null> {
  void storeHeld();
  // Signed out, every attempt would be refused and counted.
  if (scanning || !loadTokens().access) return lastScan;
  scanning = true;
  const startedAt = Date.now();
  const stats: ScanStats = { trigger, candidates: 0, claimed: 0, succeeded: 0, failed: 0, skipped: 0, startedAt, finishedAt: 0, elapsedMs: 0 };
  try {
    if (await networkAvailable()) await sendDue(stats);
    else stats.skippedReason = 'network_unavailable';
  } finally {
    stats.finishedAt = Date.now();
    stats.elapsedMs = stats.finishedAt - startedAt;
    lastScan = stats;
    scanning = false;
    // Looking into an empty queue every minute is no news.
    if (stats.candidates > 0) telemetry('offline_scan', stats.failed ? 'warn' : 'info', '', stats);
  }
  if (isWanted) {
    isWanted = false;
    void scan('manual_retry');
  }
  return stats;
}

export async function retry(id: number): Promise<RetryRefusal | ScanStats | null> {
  const item = (await ownQueued()).find((one) => one.id === id);
  if (!item) return null;
  const refusal = refuseRetry(item, Date.now());
  if (refusal) return refusal;
  await changeQueued(id, revived);
  isWanted = scanning;
  return scan('manual_retry');
}

/** Sends the one with this upload key, as far as it is still here. */
export async function sendNow(clientRef: string): Promise<void> {
  const item = (await ownQueued()).find(({ payload }) => payload.client_ref === clientRef);
  if (item) await retry(item.id);
}

/** The web view's "offline" may be wrong inside the shell; its "online" is tried. */
async function networkAvailable(): Promise<boolean> {
  if (navigator.onLine) return true;
  const asked = injected()?.isNetworkAvailable?.().catch(() => undefined);
  return (await within(5000, asked ?? Promise.resolve(undefined)).catch(() => undefined))?.available === true;
}

async function sendDue(stats: ScanStats): Promise<void> {
  const items = await ownQueued();
  stats.candidates = items.length;
  for (const { id } of items) {
    const refusal = await inTurn(id, attempt);
    if (refusal === 'skipped') {
      stats.skipped++;
      continue;
    }
    stats.claimed++;
    if (refusal === null) {
      stats.succeeded++;
      rereadList();
      continue;
    }
    stats.failed++;
    // The limit counts every request of the account: the others would only be refused too.
    if (isThrottled(refusal)) break;
  }
}

/** Several pages may share the store: the lock keeps two of them from sending one recording together, and ends with its page. */
function inTurn(id: number, send: (item: OfflineUpload) => Promise<unknown>): Promise<unknown> {
  return withLock(lockOf(id), async (isFree) => {
    if (!isFree) return 'skipped';
    // Since the scan began, another page may have sent it, or another person signed in.
    const item = await findUpload(id);
    return item && isOwn(item.userId) && isDue(item, Date.now()) ? send(item) : 'skipped';
  }, true).catch((error: unknown) => {
    // Taken back, maybe in another page.
    if (sending?.id === id) sending.scope.abort();
    return error;
  });
}

/** The user was promised to hear of it. */
export async function delivered({ id, userId, payload }: OfflineUpload, record: Recording): Promise<void> {
  await removeQueued(id);
  if (isOwn(userId)) pending.enqueue(record, 'rec', { nativeId: 'id' in payload ? payload.id : '', draft: payload.dft });
}

/** Null when the service has the recording, else why not. */
async function attempt(item: OfflineUpload): Promise<unknown> {
  const { id, type, retries } = item;
  const scope = new AbortController();
  sending = { id, scope };
  // Also when it arrives after the limit: the recording must not be sent again then.
  const sent = sendUpload(item, scope.signal).then((record) => delivered(item, record));
  try {
    await (item.type === 'native' ? within(longestUploadMs(item.payload), sent, 'offline upload timeout') : sent);
    telemetry('offline_resend_ok', 'info', '', { type, retries });
    return null;
  } catch (error) {
    // Nothing has failed: it may be sent again at once.
    if (scope.signal.aborted) return error;
    // Nor has anything been tried: the next scan asks again, however long a meeting lasts.
    if (error instanceof RecorderBusy) return 'skipped';
    await changeQueued(id, (stored) => {
      const outcome = afterFailure(stored, error, Date.now());
      const meta = { type, retries: outcome.retries };
      if (outcome.terminal) telemetry('offline_resend_terminal', 'warn', cutMessage(messageOf(error)), meta);
      else if (outcome.failed) telemetry('offline_resend_giveup', 'warn', messageOf(error), meta);
      return outcome;
    });
    return error;
  }
}
