import type { DBSchema } from 'idb';
import { within } from '../../net';
import { databaseOf, DISK_MS } from '../../net/database';
import { copyOf, putBlob, type StoredBlob } from '../../net/stored-blob';

// The sound of recordings on the disk, and what their upload needs to know besides.

export interface StoredNotes {
  id: string;
  /** Absent for a guest. */
  owner?: string;
  mimeType: string;
  clientRef: string;
  marks: number[];
  draft: string;
  language: string;
  savedAt?: number;
  /** Its first second, once more: without that nothing of a recording can be played, and a file may become unreadable. */
  beginning?: ArrayBuffer;
  /** The user has ended it: nothing more is said. */
  hasEnded?: boolean;
}

export interface Slice {
  id: string;
  number: number;
  /** The number of the next slice, where this one was joined of several. */
  until?: number;
  sound: Blob;
  /** The recording's length at the end of this slice. */
  seconds: number;
}

interface Schema extends DBSchema {
  recordings: { key: string; value: StoredNotes };
  slices: { key: [string, number]; value: Omit<Slice, 'sound'> & { sound: StoredBlob } };
}

export const open = databaseOf<Schema>('kx_running_recordings', (db) => {
  db.createObjectStore('recordings', { keyPath: 'id' });
  db.createObjectStore('slices', { keyPath: ['id', 'number'] });
});

const slicesOf = (id: string) => IDBKeyRange.bound([id], [id, []]);

/** So many slices are joined into one: hours of single seconds would be thousands of files to put together at the end. */
const JOINED = 60;

export async function putSlice(slice: Slice): Promise<void> {
  const db = await open();
  await putBlob(slice.sound, (sound) => db.put('slices', { ...slice, sound }));
  const until = slice.number + 1;
  // Those that can't be joined stay as they are.
  if (until % JOINED === 0) await join(slice.id, until - JOINED, until).catch(() => undefined);
}

/** It is on the disk for good before the single slices are deleted: an empty battery must not take the minute along. */
async function join(id: string, number: number, until: number): Promise<void> {
  const db = await open();
  const range = IDBKeyRange.bound([id, number], [id, until], false, true);
  const stored = await within(DISK_MS, db.getAll('slices', range));
  // A disk that takes no files would refuse the joined one too.
  if (!(stored.at(-1)?.sound instanceof Blob)) return;
  const sounds: Blob[] = [];
  for (const { sound } of stored) sounds.push(await copyOf(sound));
  const change = db.transaction('slices', 'readwrite', { durability: 'strict' });
  await change.store.delete(range);
  await change.store.put({ id, number, until, sound: new Blob(sounds), seconds: stored.at(-1)!.seconds });
  await change.done;
}

/** A phone that has just woken may be slow: so often, a part that can't be read holds back the others. */
const MOST_READS = 3;
const failedReads = new Map<string, number>();

/** A recording as far as the disk can read it, and the parts that it can't. Rejects while another try may give more. */
export async function readWhatIsLeft(id: string): Promise<{ readable: Slice[]; lost: { number: number; seconds: number }[] }> {
  const stored = await within(DISK_MS, (await open()).getAll('slices', slicesOf(id)));
  const readable: Slice[] = [];
  const lost: { number: number; seconds: number }[] = [];
  for (const [index, slice] of stored.entries()) {
    try {
      readable.push({ ...slice, sound: await copyOf(slice.sound) });
    } catch (error) {
      const failed = (failedReads.get(id) ?? 0) + 1;
      if (failed < MOST_READS) {
        failedReads.set(id, failed);
        throw error;
      }
      lost.push({ number: slice.number, seconds: slice.seconds - (stored[index - 1]?.seconds ?? 0) });
    }
  }
  return { readable, lost };
}

/** One sound of all that is left, in order. Where its first second is missing, the copy stands in; without any it can't be played. */
export function joined(slices: readonly Slice[], { beginning, mimeType }: StoredNotes): Blob {
  const sounds = slices.map(({ sound }) => sound);
  const hasBegun = slices[0]?.number === 0;
  const canBegin = beginning !== undefined && slices.length > 0;
  return new Blob(hasBegun ? sounds : canBegin ? [beginning, ...sounds] : [], { type: mimeType });
}

export async function remove(id: string): Promise<void> {
  const change = (await open()).transaction(['recordings', 'slices'], 'readwrite');
  await Promise.all([change.objectStore('slices').delete(slicesOf(id)), change.objectStore('recordings').delete(id), change.done]);
}
