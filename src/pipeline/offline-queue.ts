import { on, publish } from '../core';
import { heldIds } from './offline-store';
import { changeQueued, enqueue, holds, nativeIds, removeNative, removeQueued, soundOf, summary, type EnqueueUpload } from './queued-uploads';
import { lastScanStats, retry, scan, scanByItself, sendNow, stopSending, type ScanStats } from './send-queued';
import type { NativeUploadPayload, WebUploadPayload } from './types';

declare global {
  interface Window {
    __kxEnqueueOffline: (type: 'web' | 'native', payload: WebUploadPayload | NativeUploadPayload, lastError?: string, stopped?: EnqueueUpload['stopped']) => Promise<boolean>;
    __kxScanOffline: (trigger?: string) => Promise<ScanStats | null>;
    __kxOfflineScanStats: () => ScanStats | null;
    __kxOfflineSummary: typeof summary;
    __kxRetryOffline: typeof retry;
    __kxCancelOffline: typeof cancel;
    __kxDeleteOffline: typeof deleteUnsent;
  }
  interface WindowEventMap {
    'kestro-native-network': CustomEvent<{ available?: boolean; trigger?: string }>;
  }
}

async function deleteUnsent(id: number): Promise<void> {
  stopSending(id);
  await removeQueued(id);
}

/** It stays, and only the user sends it: what the shell keeps would otherwise go out by itself at the next start. */
async function cancel(id: number): Promise<void> {
  await changeQueued(id, () => ({ failed: true, nextRetryAt: 0 }));
  stopSending(id);
}

/** Keeps recordings whose upload failed and sends them again. */
export const offlineQueue = {
  enqueue,
  summary,
  nativeIds,
  removeNative,
  holds,
  soundOf,
  hasUnsaved: () => heldIds().length > 0,
  /** Sends a stopped or waiting recording now; answers why not when that is refused. */
  retry,
  sendNow,
  /** Stops the automatic re-sending; the audio stays. */
  cancel,
  delete: deleteUnsent,
  /** Sends what is due. */
  scan,
};

export function installOfflineQueue(): void {
  publish({
    __kxEnqueueOffline: (type, payload, error, stopped) => enqueue(type, payload, { error, stopped }),
    __kxScanOffline: (trigger = 'manual') => scan(trigger),
    __kxOfflineScanStats: lastScanStats,
    __kxOfflineSummary: summary,
    __kxRetryOffline: retry,
    __kxCancelOffline: cancel,
    __kxDeleteOffline: deleteUnsent,
  });
  on('offline-changed', () => window.dispatchEvent(new Event('kx-offline-queue-change')));
  setTimeout(() => scanByItself('boot'), 5000);
  setInterval(() => scanByItself('periodic'), 60_000);
  addEventListener('online', () => setTimeout(() => scanByItself('web_online'), 250));
  addEventListener('kestro-native-network', ({ detail }) => {
    if (detail?.available === true) void scanByItself(`native_${detail.trigger || 'available'}`);
  });
}
