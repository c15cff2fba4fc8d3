import { firstAnswers, on, publish } from '../../core';
import { deletedUser } from '../../net';
import { deleteArrived } from './delete-queued';
import { discardNative, listAll, nativeNote, noteNative } from './native-recordings';
import { recordingOwner } from '../owner';
import { allUploads } from './upload-store';
import { changeQueued, removeQueued } from './queued-uploads';
import { removeListed } from './remove-listed';
import { keyOf } from './running-uploads';
import { lastScanStats, scanAutomatically } from './send-queued';

declare global {
  interface Window {
    __kxOfflineScanStats: typeof lastScanStats;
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
  for (const { id } of (await listAll()) ?? []) if (nativeNote(id)?.owner === user) await discardNative(id);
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
