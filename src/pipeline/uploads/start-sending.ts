import { on, publish } from '../../core';
import { deletedUser } from '../../net';
import { listedUnder } from '../../core/records/listed-under';
import { delivered } from './deliver';
import { discardNative, discardNativeOf } from './native-recordings';
import { allUploads } from './offline-store';
import { ownQueued, removeQueued } from './queued-uploads';
import { lastScanStats, scanByItself } from './send-queued';

declare global {
  interface Window {
    __kxOfflineScanStats: typeof lastScanStats;
  }
}

async function takeListed(): Promise<void> {
  for (const item of await ownQueued()) {
    const record = listedUnder(item.payload.client_ref);
    // A shell that keeps its copy would offer it at the next start: it has to hear from the service itself.
    if (record && (item.type === 'web' || (await discardNative(item.payload.id)))) await delivered(item, record);
  }
}

/** Their user has deleted the account. */
async function forgetAllOfDeleted(): Promise<void> {
  const user = deletedUser();
  if (!user) return;
  for (const { id, userId } of await allUploads()) if (userId === user) await removeQueued(id);
  await discardNativeOf(user);
}

/** From here on, what waits is sent as soon as that is possible, not only once a minute. */
export function startSending(): void {
  publish({ __kxOfflineScanStats: lastScanStats });
  // The next start tries again.
  forgetAllOfDeleted().catch(() => undefined);
  on('records-changed', ({ id }) => id || void takeListed());
  void takeListed();
  setTimeout(() => scanByItself('boot'), 5000);
  addEventListener('online', () => setTimeout(() => scanByItself('web_online'), 250));
  addEventListener('kestro-native-network', ({ detail }) => {
    if (detail?.available === true) void scanByItself(`native_${detail.trigger || 'available'}`);
  });
}
