import { App, firstAnswers, on, publish } from '../../core';
import { deletedUser, textsOf } from '../../net';
import { deleteArrived } from './delete-queued';
import { delivered } from './deliver';
import { closeNote, discardNativeOf, listAll, nativeNote, noteNative, openNotes } from './native-recordings';
import { recordingOwner } from '../owner';
import { allUploads, type ToSend } from './upload-store';
import { changeQueued, ownQueued, removeQueued } from './queued-uploads';
import { keyOf } from './running-uploads';
import { arrivedAs, lastScanStats, scanAutomatically } from './send-queued';

declare global {
  interface Window {
    __kxOfflineScanStats: typeof lastScanStats;
  }
}

/** Ends the wait for recordings that the service's list already has. */
async function removeListed(): Promise<void> {
  await removeListedOf(await ownQueued());
  await removeListedOf(openNotes());
  await removeSoundless();
}

async function removeListedOf(waiting: ToSend[]): Promise<void> {
  for (const item of waiting) {
    const record = await arrivedAs(item);
    if (record) await delivered(item, record);
  }
}

/**
 * Removes recordings that the service has under another upload key, and the shell has deleted since: no retry could succeed.
 * An earlier version took a new key at each start.
 */
async function removeSoundless(): Promise<void> {
  const arrived = new Set(textsOf(App.records.map(({ metadata }) => metadata?.client_session_id)));
  const waiting = (await ownQueued()).flatMap(({ id, payload }) => ('id' in payload && arrived.has(payload.id) ? { id, nativeId: payload.id } : []));
  if (waiting.length === 0) return;
  // Without an answer, the shell may still have the sound.
  const kept = await listAll().catch(() => undefined);
  for (const { id, nativeId } of waiting) {
    if (!kept || kept.some((one) => one.id === nativeId)) continue;
    await removeQueued(id);
    closeNote(nativeId);
  }
}

/**
 * Takes over the recordings of an earlier version. It noted no owner: they belong to the user who is signed in now. It gave up
 * for good after any "HTTP 4xx", even that of an expired sign-in: the user may try again.
 */
async function adoptEarlier(): Promise<void> {
  const userId = recordingOwner();
  const uploads = await allUploads();
  const newest = new Map(uploads.map((item) => [keyOf(item), item.id]));
  for (const { id, type, payload, userId: owner } of uploads) {
    if (!userId || owner) continue;
    // The shell may list the recording again after its upload or deletion: under another key, it would become a second one.
    if (type === 'native') noteNative(payload.id, { ...nativeNote(payload.id), clientRef: payload.client_ref, owner: userId, hasEnded: true });
    await changeQueued(id, () => ({ userId, terminal: false }));
  }
  // It queued the shell's recording again at each start, under a new key: deleting one of these would delete the sound of all. They
  // are compared with the service's list first, which may have any of them.
  await firstAnswers;
  for (const item of uploads) if (item.type === 'native' && newest.get(keyOf(item)) !== item.id) await removeQueued(item.id);
}

/** Deletes the recordings of a user who has deleted their account. */
async function forgetAllOfDeleted(): Promise<void> {
  const user = deletedUser();
  if (!user) return;
  for (const { id, userId } of await allUploads()) if (userId === user) await removeQueued(id);
  await discardNativeOf(user);
}

/** Scans the queue at the start and when the network returns, not only once a minute. */
export function startSending(): void {
  publish({ __kxOfflineScanStats: lastScanStats });
  void adoptEarlier();
  // After a failure, the next start tries again.
  forgetAllOfDeleted().catch(() => undefined);
  const compare = () => {
    deleteArrived();
    void removeListed();
  };
  on('records-changed', ({ id }) => id || compare());
  compare();
  setTimeout(() => scanAutomatically('boot'), 5000);
  addEventListener('online', () => setTimeout(() => scanAutomatically('web_online'), 250));
  addEventListener('kestro-native-network', ({ detail }) => {
    if (detail?.available === true) void scanAutomatically(`native_${detail.trigger || 'available'}`);
  });
}
