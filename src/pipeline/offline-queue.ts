import { App, emit, on, publish, telemetry } from '../core';
import { loadTokens, within } from '../net';
import { injected } from '../shell';
import { addUpload, allUploads, editUpload, findUpload, heldIds, removeUpload, storeHeld, type OfflineUpload } from './offline-store';
import { isOwn, recordingOwner } from './owner';
import { pending } from './pending-queue';
import { afterFailure, cutMessage, firstRetryAt, isDue, isStoppedForGood, isThrottled, MAX_TRIES, messageOf, refuseRetry, revived, type RetryRefusal } from './retry-policy';
import { longestUploadMs, RecorderBusy, sendUpload } from './send';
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

interface EnqueueUpload {
  error?: string;
  /** Not sent by itself: "terminal" after a final refusal, "stopped" when only the user may start it. */
  stopped?: 'terminal' | 'stopped';
  /** It is sent to this account alone, by default to who is signed in. */
  owner?: string;
  /** Runs once the queue no longer needs the caller's own copy. */
  whenSafe?: () => void;
  /** No upload has failed yet that a pause would help. */
  isUntried?: boolean;
}

declare global {
  interface Window {
    __kxEnqueueOffline: (type: 'web' | 'native', payload: WebUploadPayload | NativeUploadPayload, lastError?: string, stopped?: EnqueueUpload['stopped']) => Promise<boolean>;
    __kxScanOffline: (trigger?: string) => Promise<ScanStats | null>;
    __kxOfflineScanStats: () => ScanStats | null;
    __kxOfflineSummary: typeof summary;
    __kxRetryOffline: typeof retry;
    __kxCancelOffline: typeof cancel;
    __kxDeleteOffline: typeof deleteUnsent;
  }
  interface WindowEventMap {
    'kestro-native-network': CustomEvent<{ available?: boolean; trigger?: string }>;
  }
}

/** True once the recording is on the disk. Until then this page holds it, and it waits like any other. */
async function enqueue(
  type: 'web' | 'native',
  payload: WebUploadPayload | NativeUploadPayload,
  // Without a sign-in the service hasn't even looked at it.
  { error, stopped, owner = recordingOwner(), whenSafe, isUntried = !loadTokens().access }: EnqueueUpload = {},
): Promise<boolean> {
  const now = Date.now();
  const item = {
    type,
    payload,
    retries: 0,
    maxRetries: MAX_TRIES,
    nextRetryAt: isUntried ? now : firstRetryAt(now),
    createdAt: now,
    userId: owner,
    ...(error && { lastError: cutMessage(error) }),
    ...(stopped && { failed: true, terminal: stopped === 'terminal', nextRetryAt: 0 }),
  };
  const storing = addUpload(item, whenSafe);
  emit('offline-changed');
  const stored = await storing;
  telemetry(stored ? 'offline_enqueue' : 'offline_enqueue_fail', stored ? 'info' : 'warn', '', { type });
  return stored;
}

/** What can't be changed now is found again by a later scan. */
async function change(id: number, edit: Parameters<typeof editUpload>[1]): Promise<void> {
  await editUpload(id, edit).catch(() => undefined);
  emit('offline-changed');
}

/** What this page sent last: after its time is up, a shell may still be at it. */
let sending: { id: number; scope: AbortController } | null = null;

const lockOf = (id: number) => `kx-upload-${id}`;

/** Whoever takes a recording back doesn't want it to arrive a little later. */
function stopSending(id: number): void {
  if (sending?.id === id) sending.scope.abort();
  // Another open page that sends it stops when it loses the lock.
  void navigator.locks?.request(lockOf(id), { steal: true }, () => undefined);
}

async function deleteUnsent(id: number): Promise<void> {
  stopSending(id);
  await remove(id);
}

async function remove(id: number): Promise<void> {
  await removeUpload(id).catch(() => undefined);
  emit('offline-changed');
}

/** It stays, and only the user sends it: what the shell keeps would otherwise go out by itself at the next start. */
async function cancel(id: number): Promise<void> {
  await change(id, () => ({ failed: true, nextRetryAt: 0 }));
  stopSending(id);
}

/** What a person recorded never reaches the account of the next one on this phone. */
async function list(): Promise<OfflineUpload[]> {
  return (await allUploads()).filter(({ userId }) => isOwn(userId));
}

/** The shell's recordings that wait here, also those of somebody who has signed out. */
async function nativeIds(): Promise<Set<string>> {
  return new Set((await allUploads()).flatMap(({ payload }) => ('id' in payload ? payload.id : [])));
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
      terminal: isStoppedForGood(item),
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
  isWanted = scanning;
  return scan('manual_retry');
}

/** Sends what only this page holds. */
async function sendUnsaved(): Promise<void> {
  for (const id of heldIds()) await retry(id);
}

const holds = async (clientRef: string) => (await allUploads()).some(({ payload }) => payload.client_ref === clientRef);

/** The shell has delivered a recording after all. */
async function removeNative(nativeId: string): Promise<void> {
  for (const { id, payload } of await allUploads()) if ('id' in payload && payload.id === nativeId) await remove(id);
}

/** The sound of a recording that was made in the page. */
async function soundOf(id: number): Promise<File | undefined> {
  const item = (await list()).find((one) => one.id === id);
  if (item?.type !== 'web' || !item.payload.blob) return undefined;
  const { blob, title, audioExt = 'webm' } = item.payload;
  const day = new Date(item.createdAt).toLocaleDateString('sv');
  return new File([blob], `${title} ${day}.${audioExt}`, { type: blob.type });
}

let scanning = false;
/** Somebody wants a recording sent that the running scan may already have passed. */
let isWanted = false;
let lastScan: ScanStats | null = null;

/** Sends what is due, one after another. While a scan runs, another one only answers with the last result. */
async function scan(trigger: string): Promise<ScanStats | null> {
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

/** The web view's "offline" may be wrong inside the shell; its "online" is tried. */
async function networkAvailable(): Promise<boolean> {
  if (navigator.onLine) return true;
  const asked = injected()?.isNetworkAvailable?.().catch(() => undefined);
  return (await within(5000, asked ?? Promise.resolve(undefined)).catch(() => undefined))?.available === true;
}

async function sendDue(stats: ScanStats): Promise<void> {
  const items = await list();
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
      await listDelivered();
      continue;
    }
    stats.failed++;
    // The limit counts every request of the account: the others would only be refused too.
    if (isThrottled(refusal)) break;
  }
  if (stats.succeeded > 0) await App.loadList({ silent: true }).catch(() => undefined);
}

/** Several pages may share the store: the lock keeps two of them from sending one recording together, and ends with its page. */
function inTurn(id: number, send: (item: OfflineUpload) => Promise<unknown>): Promise<unknown> {
  const step = async () => {
    // Since the scan began, another page may have sent it, or another person signed in. In Safari, the sound that was
    // read then is lost if the item has changed.
    const item = await findUpload(id);
    return item && isOwn(item.userId) && isDue(item, Date.now()) ? send(item) : 'skipped';
  };
  // Absent on pages that are served without encryption.
  if (!navigator.locks) return step();
  return navigator.locks
    .request(lockOf(id), { ifAvailable: true }, (lock) => (lock ? step() : 'skipped'))
    .catch((error: unknown) => {
      // Taken back, maybe in another page.
      if (sending?.id === id) sending.scope.abort();
      return error;
    });
}

/** Null when the service has the recording, else why not. */
async function attempt(item: OfflineUpload): Promise<unknown> {
  const { id, type, retries, payload } = item;
  const scope = new AbortController();
  sending = { id, scope };
  // Also when it arrives after the limit: the recording must not be sent again then.
  const sent = sendUpload(item, scope.signal).then(async (record) => {
    await remove(id);
    // The user was promised to hear of it.
    if (isOwn(item.userId)) pending.enqueue(record, 'rec', { nativeId: 'id' in payload ? payload.id : '', draft: payload.dft });
  });
  try {
    await (item.type === 'native' ? within(longestUploadMs(item.payload), sent, 'offline upload timeout') : sent);
    telemetry('offline_resend_ok', 'info', '', { type, retries });
    return null;
  } catch (error) {
    // Nothing has failed: it may be sent again at once.
    if (scope.signal.aborted) return error;
    // Nor has anything been tried: the next scan asks again, however long a meeting lasts.
    if (error instanceof RecorderBusy) return 'skipped';
    await change(id, (stored) => {
      const outcome = afterFailure(stored, error, Date.now());
      const meta = { type, retries: outcome.retries };
      if (outcome.terminal) telemetry('offline_resend_terminal', 'warn', cutMessage(messageOf(error)), meta);
      else if (outcome.failed) telemetry('offline_resend_giveup', 'warn', messageOf(error), meta);
      return outcome;
    });
    return error;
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
  enqueue,
  summary,
  nativeIds,
  removeNative,
  holds,
  soundOf,
  hasUnsaved: () => heldIds().length > 0,
  sendUnsaved,
  /** Sends a stopped or waiting recording now; answers why not when that is refused. */
  retry,
  /** Stops the automatic re-sending; the audio stays. */
  cancel,
  delete: deleteUnsent,
  /** Sends what is due. */
  scan,
};

export function installOfflineQueue(): void {
  publish({
    __kxEnqueueOffline: (type, payload, error, stopped) => enqueue(type, payload, { error, stopped }),
    __kxScanOffline: (trigger = 'manual') => scan(trigger),
    __kxOfflineScanStats: () => lastScan,
    __kxOfflineSummary: summary,
    __kxRetryOffline: retry,
    __kxCancelOffline: cancel,
    __kxDeleteOffline: deleteUnsent,
  });
  on('offline-changed', () => window.dispatchEvent(new Event('kx-offline-queue-change')));
  setTimeout(() => scan('boot'), 5000);
  setInterval(() => scan('periodic'), 60_000);
  addEventListener('online', () => setTimeout(() => scan('web_online'), 250));
  addEventListener('kestro-native-network', ({ detail }) => {
    if (detail?.available === true) void scan(`native_${detail.trigger || 'available'}`);
  });
}
