import { App, classifyError, isTerminalError, showError, telemetry, type ErrorKind } from '../core';
import { offlineQueue, type NativeUploadPayload, type WebUploadPayload } from '../pipeline';

/** Failures that the background mends. What exists only in this page is also sent again when nobody knows why it failed. */
const SENT_AGAIN: { [type in 'web' | 'native']: ErrorKind[] } = {
  web: ['network', 'throttled', 'unknown'],
  native: ['network', 'throttled'],
};

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/**
 * Hands a recording that wasn't uploaded to the offline queue and tells the user. False when the page's own copy is
 * the only one and couldn't be stored; then nothing was said yet.
 */
export async function uploadFailed(
  type: 'web' | 'native',
  payload: WebUploadPayload | NativeUploadPayload,
  error: unknown,
): Promise<boolean> {
  const message = messageOf(error);
  const kind = classifyError(message, 'recording');
  const mendable = SENT_AGAIN[type].includes(kind) && !isTerminalError(kind);
  const kept = await offlineQueue.enqueue(type, payload, message, mendable ? undefined : 'terminal').catch(() => false);
  if (kept && mendable) {
    App._toast('网络不稳 · 原音已存本机，正在自动重传，好了会通知你');
    telemetry('rec_upload_requeued', 'info', message.slice(0, 200));
    return true;
  }
  if (!kept && type === 'web') return false;
  showError(kind, { detail: message.slice(0, 300) });
  return true;
}
