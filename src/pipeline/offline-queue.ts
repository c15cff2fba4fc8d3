import { App, emit, on, publish, telemetry } from '../core';
import { dataOwner, loadTokens, loadUser, within } from '../net';
import { injected } from '../shell';
import { addUpload, allUploads, editUpload, removeUpload, type OfflineUpload } from './offline-store';
import { resend } from './resend';
import { afterFailure, cutMessage, firstRetryAt, isDue, isThrottled, MAX_TRIES, refuseRetry, revived, type RetryRefusal } from './retry-policy';
import type { NativeUploadPayload, OfflineSummary, WebUploadPayload } from './types';

interface ScanStats {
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

type Stopped = 'terminal' | 'stopped';

declare global {
  interface Window {
    __kxEnqueueOffline: typeof enqueue;
    __kxScanOffline: (trigger?: string) => Promise<ScanStats | null>;
    __kxOfflineScanStats: () => ScanStats | null;
    __kxOfflineSummary: typeof summary;
    __kxRetryOffline: typeof retry;
    __kxCancelOffline: typeof cancel;
    __kxDeleteOffline: typeof remove;
  }
  interface WindowEventMap {
    'kestro-native-network': CustomEvent<{ available?: boolean; trigger?: string }>;
  }
}

/** Longest time that one attempt holds up the others. */
const ATTEMPT_MS = 120_000;

async function enqueue(
  type: 'web' | 'native',
  payload: WebUploadPayload | NativeUploadPayload,
  lastError?: string,
  stopped?: Stopped,
  userId = recordingOwner(),
): Promise<boolean> {
  const now = Date.now();
  const item = {
    type,
    payload,
    retries: 0,
    maxRetries: MAX_TRIES,
    nextRetryAt: firstRetryAt(now),
    createdAt: now,
    userId,
    ...(lastError && { lastError: cutMessage(lastError) }),
    ...(stopped && { failed: true, terminal: stopped === 'terminal', nextRetryAt: 0 }),
  };
  try {
    await addUpload(item);
  } catch (error) {
    telemetry('offline_enqueue_fail', 'warn', String(error));
    return false;
  }
  telemetry('offline_enqueue', 'info', '', { type });
  emit('offline-changed');
  return true;
}

/** What can't be changed now is found again by a later scan. */
async function change(id: number, edit: Parameters<typeof editUpload>[1]): Promise<void> {
  await editUpload(id, edit).catch(() => undefined);
  emit('offline-changed');
}

async function remove(id: number): Promise<void> {
  await removeUpload(id).catch(() => undefined);
  emit('offline-changed');
}

/** A recording made in the page has its only copy here: it stays, and is no longer sent by itself. */
async function cancel(id: number): Promise<void> {
  const item = (await list()).find((one) => one.id === id);
  if (item?.type === 'web') await change(id, () => ({ failed: true, nextRetryAt: 0 }));
  else await remove(id);
}

/** Who owns what is recorded now. A guest's recordings go to the account that the guest signs in to. */
export function recordingOwner(): string | undefined {
  return loadUser()?.is_anonymous ? undefined : dataOwner();
}

/** What a person recorded never reaches the account of the next one on this phone. */
async function list(): Promise<OfflineUpload[]> {
  return (await allUploads().catch((): OfflineUpload[] => [])).filter(isOwn);
}

const isOwn = ({ userId }: OfflineUpload) => !userId || userId === recordingOwner();

/** The shell's recordings that wait here, also those of somebody who has signed out. */
async function nativeIds(): Promise<Set<string>> {
  const items = await allUploads().catch((): OfflineUpload[] => []);
  return new Set(items.flatMap(({ payload }) => ('id' in payload ? payload.id : [])));
}

async function summary(): Promise<OfflineSummary> {
  const items = await list();
  return {
    pending: items.filter(({ failed }) => !failed).length,
    failed: items.filter(({ failed }) => failed).length,
    items: items.map(({ id, type, payload, ...item }) => ({
      id,
      type,
      retries: item.retries || 0,
      failed: item.failed === true,
      terminal: item.terminal === true,
      createdAt: item.createdAt || 0,
      nextRetryAt: item.nextRetryAt || 0,
      lastError: item.lastError ?? '',
      nativeId: 'id' in payload ? payload.id : '',
      title: payload.title || '',
      durationSec: Number(payload.duration_sec) || 0,
    })),
  };
}

async function retry(id: number): Promise<RetryRefusal | ScanStats | null> {
  const item = (await list()).find((one) => one.id === id);
  if (!item) return null;
  const refusal = refuseRetry(item, Date.now());
  if (refusal) return refusal;
  await change(id, revived);
  return scan('manual_retry');
}

let scanning = false;
let lastScan: ScanStats | null = null;

/** Sends what is due, one after another. While a scan runs, another one only answers with the last result. */
async function scan(trigger: string): Promise<ScanStats | null> {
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
    telemetry('offline_scan', stats.failed ? 'warn' : 'info', '', stats);
  }
  return stats;
}

/** The web view's "offline" may be wrong inside the shell; its "online" is tried. */
async function networkAvailable(): Promise<boolean> {
  if (navigator.onLine) return true;
  const asked = injected()?.isNetworkAvailable?.().catch(() => undefined);
  return (await within(5000, asked ?? Promise.resolve(undefined)).catch(() => undefined))?.available === true;
}

async function sendDue(stats: ScanStats): Promise<void> {
  const items = await list();
  stats.candidates = items.length;
  const owner = `${stats.trigger}:scan_${stats.startedAt.toString(36)}_${Math.random().toString(36).slice(2, 8)}`;
  for (const item of items) {
    if (!(await claim(item, owner))) {
      stats.skipped++;
      continue;
    }
    stats.claimed++;
    const refusal = await attempt(item);
    if (refusal === null) {
      stats.succeeded++;
      await listDelivered();
      continue;
    }
    stats.failed++;
    // The limit counts every request of the account: the others would only be refused too.
    if (isThrottled(refusal)) break;
  }
  if (stats.succeeded > 0) await App.loadList({ silent: true }).catch(() => undefined);
}

/** Several pages may share the store; the lease keeps two of them from sending the same recording together. */
async function claim(item: OfflineUpload, leaseOwner: string): Promise<boolean> {
  const now = Date.now();
  // Another person may have signed in while the scan was busy.
  if (!isDue(item, now) || !isOwn(item)) return false;
  const lease = { leaseOwner, leaseUntil: now + ATTEMPT_MS, lastTrigger: leaseOwner.split(':')[0] };
  return editUpload(item.id, (stored) => (isDue(stored, now) ? lease : null)).catch(() => false);
}

/** Null when the service has the recording, else why not. */
async function attempt(item: OfflineUpload): Promise<string | null> {
  const { id, type, retries } = item;
  // Also when it arrives after the limit: the recording must not be sent again then.
  const sending = resend(item).then(() => remove(id));
  try {
    await within(ATTEMPT_MS, sending, 'offline upload timeout');
    telemetry('offline_resend_ok', 'info', '', { type, retries });
    return null;
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    await change(id, (stored) => {
      const outcome = afterFailure(stored, message, Date.now());
      if (outcome.terminal) telemetry('offline_resend_terminal', 'warn', cutMessage(message), { type, retries: outcome.retries });
      else if (outcome.failed) telemetry('offline_resend_giveup', 'warn', message, { type, retries: outcome.retries });
      return outcome;
    });
    return message;
  }
}

let listedAt = 0;

/** Shows delivered recordings while a long queue drains, without a list request for each of them. */
async function listDelivered(): Promise<void> {
  if (Date.now() - listedAt < 10_000) return;
  listedAt = Date.now();
  await App.loadList({ silent: true }).catch(() => undefined);
}

/** Keeps recordings whose upload failed and sends them again. */
export const offlineQueue = {
  /**
   * True once the recording is stored. `stopped` keeps it without sending it again by itself: "terminal" for a final
   * refusal, "stopped" when only the user may start it. It is sent to `userId` alone, by default who is signed in.
   */
  enqueue,
  summary,
  nativeIds,
  /** Sends a stopped or waiting recording now; answers why not when that is refused. */
  retry,
  /** Stops the automatic re-sending; the audio stays. */
  cancel,
  delete: remove,
  /** Sends what is due. */
  scan,
};

export function installOfflineQueue(): void {
  publish({
    __kxEnqueueOffline: enqueue,
    __kxScanOffline: (trigger = 'manual') => scan(trigger),
    __kxOfflineScanStats: () => lastScan,
    __kxOfflineSummary: summary,
    __kxRetryOffline: retry,
    __kxCancelOffline: cancel,
    __kxDeleteOffline: remove,
  });
  on('offline-changed', () => window.dispatchEvent(new Event('kx-offline-queue-change')));
  setTimeout(() => scan('boot'), 5000);
  setInterval(() => scan('periodic'), 60_000);
  addEventListener('online', () => setTimeout(() => scan('web_online'), 250));
  addEventListener('kestro-native-network', ({ detail }) => {
    if (detail?.available === true) void scan(`native_${detail.trigger || 'available'}`);
  });
}
