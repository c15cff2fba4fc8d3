import { emit, type Recording } from '../../core';
import type { ToSend } from './offline-store';

// What this page sends just now. A shell may be at it for hours: meanwhile, nobody sends the same.

export type OneUpload = Pick<ToSend, 'id' | 'payload'>;

/** One recording is one thing to send, however often it is handed over. Earlier versions may have stored some without a key. */
export const keyOf = ({ id, payload }: OneUpload) => ('id' in payload ? payload.id : payload.client_ref || id);

/** So long an answer is waited for before a recording has a row with buttons: a shell may never give one. */
export const LATE_MS = 900_000;

/** Its user wants it sent no further, or anew. */
export class TakenBack extends Error {}

interface Sending {
  key: string | number;
  since: number;
  scope: AbortController;
  record: Promise<Recording>;
}

const sending = new Map<number, Sending>();

/** What becomes of a recording that is being sent just now. */
export const recordUnderWay = (item: OneUpload) => [...sending.values()].find(({ key }) => key === keyOf(item))?.record;

export const isLate = (id: number) => Date.now() - (sending.get(id)?.since ?? Infinity) >= LATE_MS;

/** Until `work` has settled, or the signal that it is given says that it is taken back. */
export function whileSending(item: OneUpload, work: (signal: AbortSignal) => Promise<Recording>): Promise<Recording> {
  const { id } = item;
  const scope = new AbortController();
  const { signal } = scope;
  const telling = setTimeout(() => emit('offline-changed'), LATE_MS);
  // The shell's can't be ended.
  const takenBack = new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  const record = Promise.race([work(signal), takenBack]).finally(() => {
    clearTimeout(telling);
    if (sending.get(id)?.scope === scope) sending.delete(id);
  });
  sending.set(id, { key: keyOf(item), since: Date.now(), scope, record });
  return record;
}

export function endSending(id: number): void {
  sending.get(id)?.scope.abort(new TakenBack());
  sending.delete(id);
  emit('offline-changed');
}

/** Whoever sends a recording holds this lock. */
export const lockOf = (id: number) => `kx-upload-${id}`;

/** Whoever takes a recording back doesn't want it to arrive a little later. Once this has settled, it can be sent anew. */
export async function stopSending(id: number): Promise<void> {
  endSending(id);
  // Another open page that sends it stops when it loses the lock.
  await navigator.locks?.request(lockOf(id), { steal: true }, () => undefined);
}
