import { App } from '../../core';
import { listedUnder } from '../../core/records/listed-under';
import { textsOf } from '../../net';
import { delivered } from './deliver';
import { closeNote, discardNative, listAll } from './native-recordings';
import { openNotes } from './open-notes';
import { ownQueued, removeQueued } from './queued-uploads';
import type { ToSend } from './upload-store';

/** Ends the wait for recordings that the service's list already has. */
export async function removeListed(): Promise<void> {
  await removeListedOf(await ownQueued());
  await removeListedOf(openNotes());
  await removeSoundless();
}

async function removeListedOf(waiting: ToSend[]): Promise<void> {
  for (const item of waiting) {
    const record = listedUnder(item.payload.client_ref);
    // If the shell can't delete its copy, the wait goes on: the shell would list the recording again at the next start.
    if (record && (item.type === 'web' || (await discardNative(item.payload.id)))) await delivered(item, record);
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
