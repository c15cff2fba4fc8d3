import { fetchAhead, on, publish } from '../../core';
import { send } from './first-try';
import { heldIds } from './offline-store';
import { changeQueued, enqueue, holds, nativeIds, removeQueued, soundOf, summary, type EnqueueUpload } from './queued-uploads';
import { stopSending } from './under-way';
import type { NativeUploadPayload, WebUploadPayload } from '../types';

/** It follows the first screen: see `startSending`. */
const sender = () => import('./send-queued');
type Sender = Awaited<ReturnType<typeof sender>>;

declare global {
  interface Window {
    __kxEnqueueOffline: (type: 'web' | 'native', payload: WebUploadPayload | NativeUploadPayload, lastError?: string, stopped?: EnqueueUpload['stopped']) => Promise<boolean>;
    __kxScanOffline: (trigger?: string) => ReturnType<Sender['scan']>;
    __kxOfflineSummary: typeof summary;
    __kxRetryOffline: Sender['retry'];
    __kxCancelOffline: typeof cancel;
    __kxDeleteOffline: typeof deleteUnsent;
  }
}

async function deleteUnsent(id: number): Promise<void> {
  await stopSending(id);
  await removeQueued(id);
}

/** It stays, and only the user sends it: what the shell keeps would otherwise go out by itself at the next start. */
async function cancel(id: number): Promise<void> {
  await changeQueued(id, () => ({ failed: true, nextRetryAt: 0 }));
  await stopSending(id);
}

/** Sends recordings, and keeps those whose upload has failed until it succeeds. */
export const offlineQueue = {
  send,
  enqueue,
  summary,
  nativeIds,
  holds,
  soundOf,
  hasUnsaved: () => heldIds().length > 0,
  /** Sends the one with this id or upload key now, as far as it is still here; the user hears why when that is refused. */
  sendNow: async (key: number | string) => (await sender()).sendNow(key),
  /** Stops the automatic re-sending; the audio stays. */
  cancel,
  delete: deleteUnsent,
  /** Sends what is due. */
  scan: async (trigger = 'manual') => (await sender()).scan(trigger),
};

export function installOfflineQueue(): void {
  publish({
    __kxEnqueueOffline: (type, payload, error, stopped) => enqueue(type, payload, { error, stopped }),
    __kxScanOffline: offlineQueue.scan,
    __kxOfflineSummary: summary,
    __kxRetryOffline: async (id) => (await sender()).retry(id),
    __kxCancelOffline: cancel,
    __kxDeleteOffline: deleteUnsent,
  });
  on('offline-changed', () => window.dispatchEvent(new Event('kx-offline-queue-change')));
  // On a bad line the sender is asked for until it comes: nothing else brings these recordings to the service.
  setInterval(() => fetchAhead(sender).then((part) => part?.scanByItself('periodic')), 60_000);
}
