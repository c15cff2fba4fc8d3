import { on } from '../core';
import { listedUnder } from '../core/records/listed-under';
import { discardNative } from './native-recordings';
import { ownQueued } from './queued-uploads';
import { delivered } from './send-queued';

/** Of these, only the answer to the upload was lost. Sent again, one that the user has deleted meanwhile would come back. */
async function takeListed(): Promise<void> {
  for (const item of await ownQueued()) {
    const record = listedUnder(item.payload.client_ref);
    // A shell that keeps its copy would offer it at the next start: it has to hear from the service itself.
    if (record && (item.type === 'web' || (await discardNative(item.payload.id)))) await delivered(item, record);
  }
}

export function watchList(): void {
  on('records-changed', ({ id }) => id || void takeListed());
  void takeListed();
}
