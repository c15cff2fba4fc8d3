import type { DBSchema, IDBPDatabase } from 'idb';
import { within } from '../net';
import { databaseOf, DISK_MS } from '../net/database';
import { copyOf, putBlob, type StoredBlob } from '../net/stored-blob';
import { SoundMemory } from './sound-memory';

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
  savedAt?: number;
  /** Its first second, once more: without that nothing of a recording can be played, and a file may become unreadable. */
  beginning?: ArrayBuffer;
  /** The user has ended it: nothing more is said. */
  hasEnded?: boolean;
}

export interface Slice {
  id: string;
  number: number;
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

/** So many slices are joined into one: hours of single seconds would be thousands of files to put together at the end. */
const JOINED = 60;

/** Without locks, a page tells the others so often that it still cares for its recording, also in a pause. */
export const BEAT_MS = 30_000;

const slicesOf = (id: string) => IDBKeyRange.bound([id], [id, []]);
export const lockOf = (id: string) => `kx-recording-${id}`;

const sizeOf = (parts: Blob[]) => parts.reduce((sum, { size }) => sum + size, 0);

/** What this page records or still sends. */
const running = new Set<StoredSound>();

export const isRunningHere = (id: string) => [...running].some((sound) => sound.id === id);

/** True while something of it would end with the page. */
export const hasUnsavedSound = () => [...running].some((sound) => sound.isUnsaved);

export class StoredSound {
  /** What isn't on disk: just arrived, or refused by a full disk. */
  private readonly unsaved = new Map<number, Slice>();
  /** The system, or whoever tidies up the browser, may clear the disk meanwhile. */
  private readonly memory: SoundMemory;
  private savedNotes?: StoredNotes;
  private saving: Promise<void>;
  /** A step that hasn't begun takes along whatever comes until then. */
  private willSave = false;
  private count = 0;
  private unlock!: () => void;
  private readonly beat?: ReturnType<typeof setInterval>;

  constructor(private notes: StoredNotes, keptBytes?: number) {
    this.memory = new SoundMemory(keptBytes);
    running.add(this);
    const owned = new Promise<void>((resolve) => (this.unlock = resolve));
    this.saving = new Promise((resolve) => {
      const own = () => {
        resolve();
        return owned;
      };
      // A page without https has no locks: there it is stored all the same.
      if (navigator.locks) void navigator.locks.request(lockOf(notes.id), own);
      else void own();
    });
    if (!navigator.locks) this.beat = setInterval(() => this.note({}), BEAT_MS);
    // When space runs out, the system clears what isn't marked as lasting.
    void navigator.storage?.persist?.().catch(() => undefined);
    this.save();
  }

  get id(): string {
    return this.notes.id;
  }

  get isUnsaved(): boolean {
    return this.unsaved.size > 0;
  }

  add(sound: Blob, seconds: number): void {
    const slice = { id: this.notes.id, number: this.count++, sound, seconds };
    this.memory.add(slice);
    this.unsaved.set(slice.number, slice);
    this.save();
    if (slice.number === 0) void sound.arrayBuffer().then((beginning) => this.note({ beginning }));
  }

  /** Keeps marks and words up to date, in case that the page is killed. */
  note(changed: Partial<StoredNotes>): void {
    this.notes = { ...this.notes, ...changed };
    this.save();
  }

  /** A full disk never ends the recording: what it refuses stays in memory and is tried again with the next slice. */
  private save(): void {
    if (this.willSave) return;
    this.willSave = true;
    this.saving = this.saving
      .then(() => {
        this.willSave = false;
        return this.saveAll();
      })
      .catch(() => undefined);
  }

  private async saveAll(): Promise<void> {
    const db = await open();
    // A slow recorder may give its last second after the recording was deleted: that must not bring it back.
    if (!running.has(this)) return;
    const { notes } = this;
    if (notes !== this.savedNotes) {
      const isCleared = this.savedNotes && !(await db.getKey('recordings', notes.id));
      if (isCleared) for (const slice of this.memory.slices) this.unsaved.set(slice.number, slice);
      await db.put('recordings', { ...notes, savedAt: Date.now() });
    }
    this.savedNotes = notes;
    for (const [number, slice] of this.unsaved) {
      await putBlob(slice.sound, (sound) => db.put('slices', { ...slice, sound }));
      this.unsaved.delete(number);
      if ((number + 1) % JOINED === 0) await join(db, notes.id, number + 1 - JOINED, number);
    }
  }

  /** All of the sound, or what is left of it. Rejects while the disk may still give back its part. */
  async whole(): Promise<{ sound: Blob; missing: number }> {
    const { slices, bytes, droppedBytes } = this.memory;
    const inMemory = slices.map(({ sound }) => sound);
    const stored = droppedBytes > 0 ? await this.stored() : [];
    const isMore = sizeOf(stored) > bytes - droppedBytes;
    const sound = new Blob(isMore ? stored : inMemory, { type: this.notes.mimeType });
    return { sound, missing: bytes > 0 ? 1 - sound.size / bytes : 0 };
  }

  private async stored(): Promise<Blob[]> {
    await this.saved();
    const slices = new Map<number, Blob>();
    for (const { number, sound } of [this.memory.slices[0]!, ...this.unsaved.values()]) slices.set(number, sound);
    if (this.unsaved.size < this.count) {
      const { readable, lost } = await readWhatIsLeft(this.notes.id);
      for (const { number, sound } of readable) slices.set(number, sound);
      for (const { from, until } of lost) {
        for (const { number, sound } of this.memory.slices) if (number >= from && number < until) slices.set(number, sound);
      }
    }
    return [...slices].sort(([one], [other]) => one - other).map(([, sound]) => sound);
  }

  /** Deletes it from the disk: it was uploaded, queued or cancelled. Until then the next start would take care of it. */
  async drop(): Promise<void> {
    running.delete(this);
    this.unsaved.clear();
    clearInterval(this.beat);
    await this.saved();
    // What can't be deleted stays locked, or another page would take it up.
    await remove(this.notes.id).then(this.unlock, (error) => console.warn('the stored sound stays until the next start', error));
  }

  private saved(): Promise<void> {
    return within(DISK_MS, this.saving).catch(() => undefined);
  }
}

async function readSlices(range: IDBKeyRange): Promise<Slice[]> {
  const stored = await within(DISK_MS, (await open()).getAll('slices', range));
  const slices: Slice[] = [];
  for (const slice of stored) slices.push({ ...slice, sound: await copyOf(slice.sound) });
  return slices;
}

/** The slices of a part that can't be read, and how much was said in it. */
interface LostPart {
  from: number;
  until: number;
  seconds: number;
}

/** A phone that has just woken may be slow: so often, a part that can't be read holds back the others. */
const MOST_READS = 3;
const failedReads = new Map<string, number>();

/** A recording as far as the disk can read it. Rejects while another try may give more. */
export async function readWhatIsLeft(id: string): Promise<{ readable: Slice[]; lost: LostPart[] }> {
  const stored = await within(DISK_MS, (await open()).getAll('slices', slicesOf(id)));
  const readable: Slice[] = [];
  const lost: LostPart[] = [];
  for (const [index, slice] of stored.entries()) {
    try {
      readable.push({ ...slice, sound: await copyOf(slice.sound) });
    } catch (error) {
      const failed = (failedReads.get(id) ?? 0) + 1;
      if (failed < MOST_READS) {
        failedReads.set(id, failed);
        throw error;
      }
      lost.push({ from: slice.number, until: stored[index + 1]?.number ?? Infinity, seconds: slice.seconds - (stored[index - 1]?.seconds ?? 0) });
    }
  }
  return { readable, lost };
}

/** It is on the disk for good before the single slices are deleted: an empty battery must not take the minute along. */
async function join(db: IDBPDatabase<Schema>, id: string, first: number, last: number): Promise<void> {
  const range = IDBKeyRange.bound([id, first], [id, last]);
  // A disk that takes no files would refuse the joined one too.
  if (!((await db.get('slices', [id, last]))?.sound instanceof Blob)) return;
  const slices = await readSlices(range);
  const sound = new Blob(slices.map((slice) => slice.sound));
  const change = db.transaction('slices', 'readwrite', { durability: 'strict' });
  await change.store.delete(range);
  await change.store.put({ id, number: first, sound, seconds: slices.at(-1)!.seconds });
  await change.done;
}

export async function remove(id: string): Promise<void> {
  const change = (await open()).transaction(['recordings', 'slices'], 'readwrite');
  await Promise.all([change.objectStore('slices').delete(slicesOf(id)), change.objectStore('recordings').delete(id), change.done]);
}
