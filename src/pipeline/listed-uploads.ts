import { on } from '../core';
import { listedUnder } from '../core/records/listed-under';
import { ownQueued } from './queued-uploads';
import { delivered } from './send-queued';

/**
 * Of these, only the answer to the upload was lost. Sent again, one that the user has deleted meanwhile would come back.
 * The shell sees to its own.
 */
async function takeListed(): Promise<void> {
  for (const item of await ownQueued()) {
    const record = item.type === 'web' && listedUnder(item.payload.client_ref);
    if (record) await delivered(item, record);
  }
}

export function watchList(): void {
  on('records-changed', ({ id }) => id || void takeListed());
  void takeListed();
}
