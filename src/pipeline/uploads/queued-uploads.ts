import { emit, telemetry } from '../../core';
import { loadTokens } from '../../net';
import { addUpload, allUploads, editUpload, findUpload, knownUploads, newId, removeUpload, savedSec, type OfflineUpload } from './offline-store';
import { isOwn, ownCheck, recordingOwner } from '../owner';
import { keptOf, type Kept, type RecordersCopy } from './kept';
import { cutMessage, firstRetryAt, isStoppedForGood, MAX_TRIES } from './retry-policy';
import { soundFile } from './sound-file';
import { isLate, keyOf, type OneUpload } from './under-way';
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
  /** Under which it is being sent already. */
  id?: number;
  /** No upload has failed yet that a pause would help. */
  isUntried?: boolean;
}

/** True once the recording is on the disk. Until then this page holds it, and it waits like any other. */
export async function enqueue(
  type: 'web' | 'native',
  payload: WebUploadPayload | NativeUploadPayload,
  // Without a sign-in the service hasn't even looked at it.
  { error, stopped, owner = recordingOwner(), copy, whenSafe, id = newId(), isUntried = !loadTokens().access }: EnqueueUpload = {},
): Promise<boolean> {
  // One of the shell's may wait already, until it is saved. Whoever deletes the second row would lose the sound of both.
  if ('id' in payload) await removeSame({ id, payload });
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

/** The shell stores what it records. */
export function keptInQueue({ id, payload }: OneUpload): Kept {
  return keptOf(Number(payload.duration_sec) || 0, 'id' in payload ? undefined : savedSec(id));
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
      kept: keptInQueue({ id, payload }),
      isLate: isLate(id),
    })),
  };
}

export const holds = async (clientRef: string) => (await allUploads()).some(({ payload }) => payload.client_ref === clientRef);

/** Takes out whatever stands for this recording. */
export async function removeSame(item: OneUpload): Promise<void> {
  for (const one of await allUploads()) if (keyOf(one) === keyOf(item)) await removeQueued(one.id);
}

/** The sound of a recording that was made in the page. */
export async function soundOf(id: number): Promise<File | undefined> {
  const item = await findUpload(id);
  if (item?.type !== 'web' || !item.payload.blob || !isOwn(item.userId)) return undefined;
  const { blob, title, audioExt = 'webm' } = item.payload;
  return soundFile(blob, title, item.createdAt, audioExt);
}
