import { emit, type Recording } from '../../core';
import type { ToSend } from './upload-store';

// The running uploads of this page. The shell may take hours for one: the same recording must not be uploaded twice.

export type OneUpload = Pick<ToSend, 'id' | 'payload'>;

/** The same for all items of one recording. Items of earlier versions may have no upload key. */
export const keyOf = ({ id, payload }: OneUpload) => ('id' in payload ? payload.id : payload.client_ref || id);

/** After this time without an answer, the recording's row offers buttons: the shell may never answer. */
export const LATE_MS = 900_000;

/** The user has stopped the upload, or starts it again. */
export class UploadCancelled extends Error {}

interface Sending {
  key: string | number;
  since: number;
  scope: AbortController;
  record: Promise<Recording>;
}

const sending = new Map<number, Sending>();

/** The result of a running upload of the same recording; undefined for none. */
export const runningUpload = (item: OneUpload) => [...sending.values()].find(({ key }) => key === keyOf(item))?.record;

export const isLate = (id: number) => Date.now() - (sending.get(id)?.since ?? Infinity) >= LATE_MS;

/** Lists the upload as running until `work` has settled or the upload is cancelled. `work` gets the signal for that. */
export function whileSending(item: OneUpload, work: (signal: AbortSignal) => Promise<Recording>): Promise<Recording> {
  const { id } = item;
  const scope = new AbortController();
  const { signal } = scope;
  const lateTimer = setTimeout(() => emit('unsent-changed'), LATE_MS);
  // An upload by the shell can't be aborted: only the wait for it ends.
  const cancelled = new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  const record = Promise.race([work(signal), cancelled]).finally(() => {
    clearTimeout(lateTimer);
    if (sending.get(id)?.scope === scope) sending.delete(id);
  });
  sending.set(id, { key: keyOf(item), since: Date.now(), scope, record });
  return record;
}

export function endSending(id: number): void {
  sending.get(id)?.scope.abort(new UploadCancelled());
  sending.delete(id);
  emit('unsent-changed');
}

/** The name of the lock that a page holds during an upload. */
export const lockOf = (id: number) => `kx-upload-${id}`;

/** Cancels an upload in all open pages. Afterwards it can be started again. */
export async function stopSending(id: number): Promise<void> {
  endSending(id);
  // A page that loses the lock cancels its upload.
  await navigator.locks?.request(lockOf(id), { steal: true }, () => undefined);
}
