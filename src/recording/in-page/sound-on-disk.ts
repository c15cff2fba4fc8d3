import type { DBSchema } from 'idb';
import { fetchAhead } from '../../core';
import { within } from '../../net';
import { databaseOf, DISK_MS } from '../../net/database';
import { copyOf, putBlob, type StoredBlob } from '../../net/stored-blob';

// The sound of the page's recordings on disk, with the data for their upload.

export interface StoredNotes {
  id: string;
  /** Absent for a guest. */
  owner?: string;
  mimeType: string;
  clientRef: string;
  marks: number[];
  draft: string;
  language: string;
  /** The time of these notes, and so about the end of the recording. Absent in those of older versions. */
  recordedAt?: Date;
  /** A second copy of the first slice: a recording without its file header can't be played. */
  beginning?: ArrayBuffer;
  /** The user has ended the recording. */
  hasEnded?: boolean;
}

export interface Slice {
  id: string;
  number: number;
  /** For a joined slice: the number of the slice that follows. */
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

/**
 * The page that records or uploads a recording holds this lock. A free one belongs to a recording that an ended page has left:
 * any open page may take it over, but only one.
 */
export const lockOf = (id: string): string => `kx-recording-${id}`;

const slicesOf = (id: string) => IDBKeyRange.bound([id], [id, []]);

/** Slices are joined by the minute: an hour of single seconds would leave thousands of files to read at the end. */
const SLICES_PER_JOIN = 60;

export async function putSlice(slice: Slice): Promise<void> {
  const db = await open();
  await putBlob(slice.sound, (sound) => db.put('slices', { ...slice, sound }));
  const until = slice.number + 1;
  // Slices that can't be joined stay single.
  if (until % SLICES_PER_JOIN === 0) await join(slice.id, until - SLICES_PER_JOIN, until).catch(() => undefined);
}

/** Replaces slices by one, in a single durable transaction: a crash must not lose the minute. */
async function join(id: string, number: number, until: number): Promise<void> {
  const db = await open();
  const range = IDBKeyRange.bound([id, number], [id, until], false, true);
  const stored = await within(DISK_MS, db.getAll('slices', range));
  // Where the database can't store blobs, slices are stored as bytes, and stay single.
  if (!(stored.at(-1)?.sound instanceof Blob)) return;
  const sounds: Blob[] = [];
  for (const { sound } of stored) sounds.push(await copyOf(sound));
  const change = db.transaction('slices', 'readwrite', { durability: 'strict' });
  await change.store.delete(range);
  await change.store.put({ id, number, until, sound: new Blob(sounds), seconds: stored.at(-1)!.seconds });
  await change.done;
}

/** A phone that has just woken may fail to read. Only after this many failures is an unreadable slice given up. */
const MAX_READS = 3;
const failedReads = new Map<string, number>();

interface StoredSlices {
  readable: Slice[];
  lost: { number: number; seconds: number }[];
}

/** The slices of a recording, readable and lost. Rejects while another try may read more. */
export async function readSlices(id: string): Promise<StoredSlices> {
  const stored = await within(DISK_MS, (await open()).getAll('slices', slicesOf(id)));
  const readable: Slice[] = [];
  const lost: StoredSlices['lost'] = [];
  for (const [index, slice] of stored.entries()) {
    try {
      readable.push({ ...slice, sound: await copyOf(slice.sound) });
    } catch (error) {
      const failed = (failedReads.get(id) ?? 0) + 1;
      if (failed < MAX_READS) {
        failedReads.set(id, failed);
        throw error;
      }
      lost.push({ number: slice.number, seconds: slice.seconds - (stored[index - 1]?.seconds ?? 0) });
    }
  }
  return { readable, lost };
}

/** Without its index, which may come late or never, a recording can still be sent. */
const INDEX_MS = 2000;

/**
 * One file of the slices, in order. The copy replaces a missing first slice; without either the file is empty, for it
 * couldn't be played.
 */
export async function joined(slices: readonly Slice[], { beginning, mimeType }: StoredNotes): Promise<Blob> {
  const sounds = slices.map(({ sound }) => sound);
  const hasBegun = slices[0]?.number === 0;
  const canBegin = beginning !== undefined && slices.length > 0;
  const file = new Blob(hasBegun ? sounds : canBegin ? [beginning, ...sounds] : [], { type: mimeType });
  if (!navigator.userAgent.includes('Firefox')) return file;
  const indexed = fetchAhead(() => import('./seekable-webm')).then((code) => code?.seekable(file) ?? file);
  return within(INDEX_MS, indexed).catch(() => file);
}

export async function remove(id: string): Promise<void> {
  const change = (await open()).transaction(['recordings', 'slices'], 'readwrite');
  await Promise.all([change.objectStore('slices').delete(slicesOf(id)), change.objectStore('recordings').delete(id), change.done]);
}
