import { on, publish } from '../../core';
import { deletedUser } from '../../net';
import { listedUnder } from '../../core/records/listed-under';
import { deleteArrived } from './delete-queued';
import { delivered } from './deliver';
import { discardNative, discardNativeOf, openNotes } from './native-recordings';
import { recordingOwner } from '../owner';
import { allUploads, type ToSend } from './upload-store';
import { changeQueued, ownQueued, removeQueued } from './queued-uploads';
import { lastScanStats, scanAutomatically } from './send-queued';

declare global {
  interface Window {
    __kxOfflineScanStats: typeof lastScanStats;
  }
}

/** Ends the wait for recordings that the service's list already has. */
async function removeListed(): Promise<void> {
  await removeListedOf(await ownQueued());
  await removeListedOf(openNotes());
}

async function removeListedOf(waiting: ToSend[]): Promise<void> {
  for (const item of waiting) {
    const record = listedUnder(item.payload.client_ref);
    // If the shell can't delete its copy, the wait goes on: the shell would list the recording again at the next start.
    if (record && (item.type === 'web' || (await discardNative(item.payload.id)))) await delivered(item, record);
  }
}

/**
 * Recordings of a guest or of an earlier version have no owner: they belong to the user who is signed in now. Earlier versions
 * gave up for good after any "HTTP 4xx", even that of an expired sign-in: the user may try again.
 */
async function adoptOwnerless(): Promise<void> {
  const userId = recordingOwner();
  const ownerless = userId ? (await allUploads()).filter((item) => !item.userId) : [];
  for (const { id } of ownerless) await changeQueued(id, () => ({ userId, terminal: false }));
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
  void adoptOwnerless();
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
