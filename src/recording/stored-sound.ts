import { openDB, type DBSchema, type IDBPDatabase } from 'idb';

// A recording is written to disk while it runs, second by second, so that a killed page loses nothing that had been
// said before. What a running page owns is locked; what no page owns was left behind.

/** What the upload needs to know besides the sound. */
export interface StoredNotes {
  id: string;
  /** Absent for a guest. */
  owner?: string;
  mimeType: string;
  clientRef: string;
  marks: number[];
  draft: string;
  language: string;
}

interface Slice {
  id: string;
  number: number;
  sound: Blob;
  /** The recording's length at the end of this slice. */
  seconds: number;
}

interface Schema extends DBSchema {
  recordings: { key: string; value: StoredNotes };
  slices: { key: [string, number]; value: Slice };
}

let database: Promise<IDBPDatabase<Schema>> | null = null;

function open(): Promise<IDBPDatabase<Schema>> {
  database ??= openDB<Schema>('kx_running_recordings', 1, {
    upgrade(db) {
      db.createObjectStore('recordings', { keyPath: 'id' });
      db.createObjectStore('slices', { keyPath: ['id', 'number'] });
    },
    terminated: () => (database = null),
  }).catch((error) => {
    database = null;
    throw error;
  });
  return database;
}

/** So many slices are joined into one: hours of single seconds would be thousands of files to put together at the end. */
const JOINED = 60;

const slicesOf = (id: string) => IDBKeyRange.bound([id], [id, []]);
const lockOf = (id: string) => `kx-recording-${id}`;

export class StoredSound {
  /** What isn't on disk: just arrived, or refused by a full disk. */
  private readonly unsaved = new Map<number, Slice>();
  /** The file begins with it: without it nothing else could be played, should the system clear the disk. */
  private first?: Blob;
  private savedNotes?: StoredNotes;
  private saving: Promise<void>;
  private count = 0;
  private unlock!: () => void;

  constructor(private notes: StoredNotes) {
    const owned = new Promise<void>((resolve) => (this.unlock = resolve));
    this.saving = new Promise((resolve) => {
      void navigator.locks.request(lockOf(notes.id), () => {
        resolve();
        return owned;
      });
    });
    // When space runs out, the system clears what isn't marked as lasting.
    void navigator.storage.persist().catch(() => undefined);
    this.save();
  }

  add(sound: Blob, seconds: number): void {
    const number = this.count++;
    this.first ??= sound;
    this.unsaved.set(number, { id: this.notes.id, number, sound, seconds });
    this.save();
  }

  /** Keeps marks and words up to date, in case that the page is killed. */
  note(changed: Partial<StoredNotes>): void {
    this.notes = { ...this.notes, ...changed };
    this.save();
  }

  /** A full disk never ends the recording: what it refuses stays in memory and is tried again with the next slice. */
  private save(): void {
    this.saving = this.saving.then(() => this.saveAll()).catch(() => undefined);
  }

  private async saveAll(): Promise<void> {
    const db = await open();
    const { notes } = this;
    if (notes !== this.savedNotes) await db.put('recordings', notes);
    this.savedNotes = notes;
    for (const [number, slice] of this.unsaved) {
      await db.put('slices', slice);
      this.unsaved.delete(number);
      if ((number + 1) % JOINED === 0) await join(db, notes.id, number + 1 - JOINED, number);
    }
  }

  async whole(): Promise<Blob> {
    await this.saving;
    const slices = new Map<number, Blob>(this.first && [[0, this.first]]);
    for (const [number, { sound }] of this.unsaved) slices.set(number, sound);
    if (this.unsaved.size < this.count) {
      for (const { number, sound } of await (await open()).getAll('slices', slicesOf(this.notes.id))) slices.set(number, sound);
    }
    const inOrder = [...slices].sort(([one], [other]) => one - other).map(([, sound]) => sound);
    return new Blob(inOrder, { type: this.notes.mimeType });
  }

  /** Deletes it from the disk: it was uploaded, queued or cancelled. Until then the next start would take care of it. */
  async drop(): Promise<void> {
    await this.saving;
    await remove(this.notes.id).catch((error) => console.warn('the stored sound stays until the next start', error));
    this.unlock();
  }
}

/** It is on the disk for good before the single slices are deleted: an empty battery must not take the minute along. */
async function join(db: IDBPDatabase<Schema>, id: string, first: number, last: number): Promise<void> {
  const change = db.transaction('slices', 'readwrite', { durability: 'strict' });
  const range = IDBKeyRange.bound([id, first], [id, last]);
  const slices = await change.store.getAll(range);
  const sound = new Blob(slices.map((slice) => slice.sound));
  await change.store.delete(range);
  await change.store.put({ id, number: first, sound, seconds: slices.at(-1)!.seconds });
  await change.done;
}

async function remove(id: string): Promise<void> {
  const change = (await open()).transaction(['recordings', 'slices'], 'readwrite');
  await Promise.all([change.objectStore('slices').delete(slicesOf(id)), change.objectStore('recordings').delete(id), change.done]);
}

export interface LeftBehind {
  notes: StoredNotes;
  sound: Blob;
  seconds: number;
}

/**
 * Gives every recording whose page is gone to `take`, and deletes it once that has resolved to true. One that still
 * runs in another open page is left alone.
 */
export async function takeLeftBehind(take: (found: LeftBehind) => Promise<boolean>): Promise<void> {
  for (const id of await (await open()).getAllKeys('recordings')) {
    const recover = async (lock: Lock | null) => {
      if (!lock) return;
      const db = await open();
      const notes = await db.get('recordings', id);
      if (!notes) return;
      const slices = await db.getAll('slices', slicesOf(id));
      const sound = new Blob(slices.map((slice) => slice.sound), { type: notes.mimeType });
      if (await take({ notes, sound, seconds: slices.at(-1)?.seconds ?? 0 })) await remove(id);
    };
    // One that can't be read must not keep the others.
    await navigator.locks.request(lockOf(id), { ifAvailable: true }, recover).catch(reportError);
  }
}
