import { fetchAhead, on, publish } from '../../core';
import { sender, sendRecording } from './first-try';
import { heldIds } from './upload-store';
import { changeQueued, enqueue, holds, nativeIds, soundOf, summary, type EnqueueUpload } from './queued-uploads';
import { stopSending } from './running-uploads';
import type { NativeUploadPayload, WebUploadPayload } from '../types';

type Sender = Awaited<ReturnType<typeof sender>>;

declare global {
  interface Window {
    __kxEnqueueOffline: (
      type: 'web' | 'native',
      payload: WebUploadPayload | NativeUploadPayload,
      lastError?: string,
      stopped?: EnqueueUpload['stopped'],
    ) => Promise<boolean>;
    __kxScanOffline: (trigger?: string) => ReturnType<Sender['scan']>;
    __kxOfflineSummary: typeof summary;
    __kxRetryOffline: Sender['retryUpload'];
    __kxCancelOffline: typeof cancel;
    __kxDeleteOffline: typeof deleteUnsent;
  }
}

const deleteUnsent = async (id: number) => (await import('./delete-queued')).deleteQueued(id);

/** Stops the upload but keeps the item: without it, the next start would upload the shell's recording. */
async function cancel(id: number): Promise<void> {
  await changeQueued(id, () => ({ failed: true, nextRetryAt: 0 }));
  await stopSending(id);
}

/** Uploads recordings, and stores failed ones for another try. */
export const uploadQueue = {
  send: sendRecording,
  enqueue,
  summary,
  nativeIds,
  holds,
  soundOf,
  hasUnsaved: () => heldIds().length > 0,
  /** Uploads the item with this id or upload key now, or tells the user why not. */
  sendNow: async (key: number | string) => (await sender()).sendNow(key),
  /** Stops the automatic uploads; the sound stays. */
  cancel,
  delete: deleteUnsent,
  /** Uploads the due items. */
  scan: async (trigger = 'manual') => (await sender()).scan(trigger),
};

export function installUploadQueue(): void {
  publish({
    __kxEnqueueOffline: (type, payload, error, stopped) => enqueue(type, payload, { error, stopped }),
    __kxScanOffline: uploadQueue.scan,
    __kxOfflineSummary: summary,
    __kxRetryOffline: async (id) => (await sender()).retryUpload(id),
    __kxCancelOffline: cancel,
    __kxDeleteOffline: deleteUnsent,
  });
  on('unsent-changed', () => window.dispatchEvent(new Event('kx-offline-queue-change')));
  // Repeats the import until it succeeds: on a bad connection, the first one may fail.
  setInterval(() => fetchAhead(sender).then((part) => part?.scanAutomatically('periodic')), 60_000);
}
