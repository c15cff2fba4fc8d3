import { emit, telemetry } from '../../core';
import { loadTokens } from '../../net';
import { addUpload, allUploads, editUpload, findUpload, knownUploads, newId, removeUpload, savedSec, type OfflineUpload } from './offline-store';
import { isOwn, ownCheck, recordingOwner } from '../owner';
import { keptOf, type RecordersCopy } from './kept';
import { cutMessage, firstRetryAt, isStoppedForGood, MAX_TRIES } from './retry-policy';
import { soundFile } from './sound-file';
import type { NativeUploadPayload, OfflineSummary, WebUploadPayload } from '../types';

// The recordings that wait for their upload. They are changed through here, so that the lists hear of it.

export interface EnqueueUpload {
  error?: string;
  /** Not sent by itself: "terminal" after a final refusal, "stopped" when only the user may start it. */
  stopped?: 'terminal' | 'stopped';
  /** It is sent to this account alone, by default to who is signed in. */
  owner?: string;
  /** It is dropped once the queue no longer needs it. */
  copy?: RecordersCopy;
  /** Runs once this page is no longer the only one to have it. */
  whenSafe?: () => void;
  /** It is being sent all the same: settles when that has ended. */
  underWay?: Promise<unknown>;
  /** No upload has failed yet that a pause would help. */
  isUntried?: boolean;
}

/** True once the recording is on the disk. Until then this page holds it, and it waits like any other. */
export async function enqueue(
  type: 'web' | 'native',
  payload: WebUploadPayload | NativeUploadPayload,
  // Without a sign-in the service hasn't even looked at it.
  { error, stopped, owner = recordingOwner(), copy, whenSafe, underWay, isUntried = !loadTokens().access }: EnqueueUpload = {},
): Promise<boolean> {
  // One of the shell's may wait already, until it is saved. Whoever deletes the second row would lose the sound of both.
  if ('id' in payload) await removeNative(payload.id);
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
  const id = newId();
  // Whatever becomes of it, the queue goes on from there.
  if (underWay) void whileSending(id, () => underWay, now - LATE_MS).catch(() => undefined);
  const storing = addUpload(id, item, copy, () => {
    whenSafe?.();
    emit('offline-changed');
  });
  emit('offline-changed');
  const stored = await storing;
  if (!stored) emit('offline-changed');
  telemetry(stored ? 'offline_enqueue' : 'offline_enqueue_fail', stored ? 'info' : 'warn', '', { type });
  return stored;
}

/** What can't be changed now is found again by a later scan. */
export async function changeQueued(id: number, edit: Parameters<typeof editUpload>[1]): Promise<void> {
  await editUpload(id, edit).catch(() => undefined);
  emit('offline-changed');
}

export async function removeQueued(id: number): Promise<void> {
  await removeUpload(id).catch(() => undefined);
  emit('offline-changed');
}

/** So long an answer is waited for before a recording has a row with buttons: a shell may never give one. */
export const LATE_MS = 900_000;

/** What this page sends. A shell may be at it for hours: meanwhile, nobody sends the same. */
const sending = new Map<number, { since: number; scope: AbortController }>();

export const isSending = (id: number) => sending.has(id);
export const isLate = (id: number) => Date.now() - (sending.get(id)?.since ?? Infinity) >= LATE_MS;

/** Until `work` has settled, or the signal that it is given says that it is taken back. */
export async function whileSending<Result>(id: number, work: (signal: AbortSignal) => Promise<Result>, since = Date.now()): Promise<Result> {
  const one = { since, scope: new AbortController() };
  sending.set(id, one);
  const telling = setTimeout(() => emit('offline-changed'), since + LATE_MS - Date.now());
  const { signal } = one.scope;
  // The shell's can't be ended.
  const takenBack = new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  try {
    return await Promise.race([work(signal), takenBack]);
  } finally {
    clearTimeout(telling);
    if (sending.get(id) === one) sending.delete(id);
  }
}

export function endSending(id: number): void {
  sending.get(id)?.scope.abort();
  sending.delete(id);
}

/** Whoever sends a recording holds this lock. */
export const lockOf = (id: number) => `kx-upload-${id}`;

/** Whoever takes a recording back doesn't want it to arrive a little later. */
export function stopSending(id: number): void {
  endSending(id);
  // Another open page that sends it stops when it loses the lock.
  void navigator.locks?.request(lockOf(id), { steal: true }, () => undefined);
}

/** What a person recorded never reaches the account of the next one on this phone. */
export async function ownQueued(): Promise<OfflineUpload[]> {
  const uploads = await allUploads();
  const isMine = ownCheck();
  return uploads.filter(({ userId }) => isMine(userId));
}

/** The shell's recordings that wait here, also those of somebody who has signed out. Rejects while that can't be told. */
export async function nativeIds(): Promise<Set<string>> {
  return new Set((await knownUploads()).flatMap(({ payload }) => ('id' in payload ? payload.id : [])));
}

export async function summary(): Promise<OfflineSummary> {
  const items = await ownQueued();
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
      kept: keptOf(Number(payload.duration_sec) || 0, type === 'web' ? savedSec(id) : undefined),
      isLate: isLate(id),
    })),
  };
}

export const holds = async (clientRef: string) => (await allUploads()).some(({ payload }) => payload.client_ref === clientRef);

/** The shell is sending this one of its recordings for the queue. */
export const isSendingNative = async (nativeId: string) => (await allUploads()).some(({ id, payload }) => 'id' in payload && payload.id === nativeId && isSending(id));

/** The shell has delivered a recording after all. */
export async function removeNative(nativeId: string): Promise<void> {
  for (const { id, payload } of await allUploads()) if ('id' in payload && payload.id === nativeId) await removeQueued(id);
}

/** The sound of a recording that was made in the page. */
export async function soundOf(id: number): Promise<File | undefined> {
  const item = await findUpload(id);
  if (item?.type !== 'web' || !item.payload.blob || !isOwn(item.userId)) return undefined;
  const { blob, title, audioExt = 'webm' } = item.payload;
  return soundFile(blob, title, item.createdAt, audioExt);
}
