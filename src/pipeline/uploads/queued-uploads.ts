import { emit, telemetry } from '../../core';
import { loadTokens } from '../../net';
import { addUpload, allUploads, editUpload, findUpload, knownUploads, newId, removeUpload, savedSec } from './upload-store';
import type { QueuedUpload } from './upload-store';
import { isOwn, ownCheck, recordingOwner } from '../owner';
import { keptOf, type Kept, type RecordersCopy } from './kept';
import { soundFile } from './sound-file';
import { isLate, keyOf, type OneUpload } from './running-uploads';
import { cutMessage, FIRST_DELAY_MS, MAX_TRIES } from './verdict';
import type { NativeUploadPayload, QueueSummary, WebUploadPayload } from '../types';

// Changes and queries of the upload queue. All changes go through here, for the lists redraw on the event that this emits.

export interface EnqueueUpload {
  error?: string;
  /** Not uploaded automatically: "terminal" after a final refusal, "stopped" when only the user may retry. */
  stopped?: 'terminal' | 'stopped';
  /** The only account that gets the upload; by default the signed-in one. */
  owner?: string;
  /** Dropped once the queue doesn't need it any more. */
  copy?: RecordersCopy;
  /** Called once the sound doesn't exist in this page's memory alone. */
  whenSafe?: () => void;
  /** The id of an upload that is already running. */
  id?: number;
  /** No upload has failed yet: the first one needn't wait. */
  isUntried?: boolean;
  /** When the recording was made, if that was before now. */
  madeAt?: number;
}

/** Adds a recording. True once it is on disk; false when the page holds it in memory, where it waits like any other. */
export async function enqueue(
  type: 'web' | 'native',
  payload: WebUploadPayload | NativeUploadPayload,
  // Without a sign-in, the service hasn't seen the recording yet.
  { error, stopped, owner = recordingOwner(), copy, whenSafe, id = newId(), isUntried = !loadTokens().access, madeAt }: EnqueueUpload = {},
): Promise<boolean> {
  // The shell's recording may be queued already, as unfinished. Two rows would share one sound, and deleting either loses it.
  if ('id' in payload) await removeSame({ id, payload });
  const now = Date.now();
  const item = {
    type,
    payload,
    retries: 0,
    maxRetries: MAX_TRIES,
    nextRetryAt: isUntried ? now : now + FIRST_DELAY_MS,
    createdAt: madeAt ?? now,
    userId: owner,
    ...(error && { lastError: cutMessage(error) }),
    ...(stopped && { failed: true, terminal: stopped === 'terminal', nextRetryAt: 0 }),
  };
  const storing = addUpload(id, item, copy, () => {
    whenSafe?.();
    emit('unsent-changed');
  });
  emit('unsent-changed');
  const stored = await storing;
  if (!stored) emit('unsent-changed');
  telemetry(stored ? 'offline_enqueue' : 'offline_enqueue_fail', stored ? 'info' : 'warn', '', { type });
  return stored;
}

/** Ignores failures: the next scan finds the item unchanged. */
export async function changeQueued(id: number, edit: Parameters<typeof editUpload>[1]): Promise<void> {
  await editUpload(id, edit).catch(() => undefined);
  emit('unsent-changed');
}

export async function removeQueued(id: number): Promise<void> {
  await removeUpload(id).catch(() => undefined);
  emit('unsent-changed');
}

/** The present user's items: those of other users of this phone stay hidden, and aren't uploaded. */
export async function ownQueued(): Promise<QueuedUpload[]> {
  const uploads = await allUploads();
  const isMine = ownCheck();
  return uploads.filter(({ userId }) => isMine(userId));
}

/** The shell's recordings in the queue, of any user. Rejects while the disk doesn't answer. */
export async function nativeIds(): Promise<Set<string>> {
  return new Set((await knownUploads()).flatMap(({ payload }) => ('id' in payload ? payload.id : [])));
}

/** The saved part of an item's sound. The shell stores all of its recordings. */
export function keptInQueue({ id, payload }: OneUpload): Kept {
  return keptOf(Number(payload.duration_sec) || 0, 'id' in payload ? undefined : savedSec(id));
}

export async function summary(): Promise<QueueSummary> {
  const items = await ownQueued();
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
      kept: keptInQueue({ id, payload }),
      isLate: isLate(id),
    })),
  };
}

export const holds = async (clientRef: string) => (await allUploads()).some(({ payload }) => payload.client_ref === clientRef);

/** Removes all items of the same recording. */
export async function removeSame(item: OneUpload): Promise<void> {
  for (const one of await allUploads()) if (keyOf(one) === keyOf(item)) await removeQueued(one.id);
}

/** The sound of a recording made by the page, as a file to export. */
export async function soundOf(id: number): Promise<File | undefined> {
  const item = await findUpload(id);
  if (item?.type !== 'web' || !item.payload.blob || !isOwn(item.userId)) return undefined;
  const { blob, title, audioExt = 'webm' } = item.payload;
  return soundFile(blob, title, item.createdAt, audioExt);
}
