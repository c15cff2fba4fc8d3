import { onReturn } from '../../core/moments/on-return';
import { emit } from '../../core';
import { holdReload, within } from '../../net';
import { DISK_MS } from '../../net/database';
import { holdLock, type Hold } from '../../net/lock';
import type { RecordersCopy } from '../../pipeline';
import { noteUnsaved } from './unsaved-notes';
import { joined, lockOf, open, putSlice, readSlices, remove, type Slice, type StoredNotes } from './sound-on-disk';

/** The recordings that this page makes or uploads. */
const running = new Set<StoredSound>();

/** True while the page's memory holds sound that the disk doesn't have. */
export const hasUnsavedSound = () => [...running].some((sound) => sound.isUnsaved);

// The user may have freed space in another app, while the timers of the hidden page were suspended.
onReturn(() => running.forEach((sound) => sound.save()));

/** A write that takes longer counts as failed. */
const SLOW_MS = 5000;
/** After the end of the recording, no new slice triggers another write: a timer does. */
const RETRY_MS = 5000;

interface Unsaved {
  slice: Slice;
  /** The recording's length before this slice. */
  from: number;
  since: number;
}

/** Writes a running recording to disk, slice by slice: a killed page loses a second at most. */
export class StoredSound implements RecordersCopy {
  /** Slices that aren't on disk yet: new ones, and those that a full disk has refused. */
  private readonly unsaved = new Map<number, Unsaved>();
  private readonly lock: Hold;
  private savedNotes?: StoredNotes;
  private saving: Promise<void>;
  /** A save is waiting to begin, and will include all changes until then. */
  private willSave = false;
  private retryTimer = 0;
  private count = 0;
  private bytes = 0;
  private lengthSec = 0;
  private readonly begunAt = Date.now();
  /** The last write was refused. */
  private isRefused = false;
  private wasSafe = true;

  constructor(private notes: StoredNotes) {
    running.add(this);
    this.lock = holdLock(lockOf(notes.id));
    this.saving = this.lock.acquired.then(() => undefined);
    // When space runs out, browsers delete storage that isn't marked as persistent.
    void navigator.storage?.persist?.().catch(() => undefined);
    this.save();
  }

  get isUnsaved(): boolean {
    return this.unsaved.size > 0;
  }

  savedSec(): number {
    const [first] = this.unsaved.values();
    const isOnItsWay = !first || (!this.isRefused && performance.now() - first.since < SLOW_MS);
    return isOnItsWay ? Infinity : first.from;
  }

  add(sound: Blob, seconds: number): void {
    const slice = { id: this.notes.id, number: this.count++, sound, seconds };
    this.bytes += sound.size;
    this.unsaved.set(slice.number, { slice, from: this.lengthSec, since: performance.now() });
    this.lengthSec = seconds;
    this.noteUnsaved();
    this.save();
    if (slice.number === 0) void sound.arrayBuffer().then((beginning) => this.note({ beginning }));
  }

  /** Updates the stored marks and captions, for the case that the page is killed. */
  note(changed: Partial<StoredNotes>): void {
    this.notes = { ...this.notes, ...changed };
    this.save();
  }

  /** A full disk never ends the recording: refused slices stay in memory, and the next slice triggers another try. */
  save(): void {
    if (this.willSave) return;
    this.willSave = true;
    this.saving = this.saving
      .then(() => {
        this.willSave = false;
        return this.saveAll();
      })
      .then(() => {
        this.isRefused = false;
      }, () => {
        this.isRefused = true;
        clearTimeout(this.retryTimer);
        if (running.has(this)) this.retryTimer = window.setTimeout(() => this.save(), RETRY_MS);
      })
      .then(() => this.noteUnsaved());
  }

  /** Stores a note of unsaved sound, for a warning at the next start, and updates the lists. */
  private noteUnsaved(): void {
    if (!running.has(this)) return;
    const [savedSec, { id, owner }, { lengthSec, begunAt }] = [this.savedSec(), this.notes, this];
    const isSafe = savedSec === Infinity;
    if (!isSafe || !this.wasSafe) noteUnsaved(id, isSafe ? undefined : { owner, begunAt, savedSec, lengthSec });
    if (isSafe !== this.wasSafe) emit('unsent-changed');
    this.wasSafe = isSafe;
  }

  private async saveAll(): Promise<void> {
    const db = await open();
    // A late last slice must not store a deleted recording again.
    if (!running.has(this)) return;
    const { notes } = this;
    if (notes !== this.savedNotes) await db.put('recordings', notes);
    this.savedNotes = notes;
    for (const { slice } of this.unsaved.values()) {
      await putSlice(slice);
      this.unsaved.delete(slice.number);
    }
  }

  /**
   * All of the sound, and the missing share: the browser's storage may have been cleared. Rejects while the disk may still
   * give its part.
   */
  async whole(): Promise<{ sound: Blob; missing: number }> {
    // Slices that are being joined can't be read.
    if (this.unsaved.size < this.count) await this.saved();
    const unsaved = [...this.unsaved.values()].map(({ slice }) => slice);
    const stored = unsaved.length < this.count ? (await readSlices(this.notes.id)).readable : [];
    // During the read, more slices may have reached the disk.
    const next = Math.max(0, ...stored.map(({ number, until = number + 1 }) => until));
    const sound = await joined([...stored, ...unsaved.filter(({ number }) => number >= next)], this.notes);
    return { sound, missing: this.bytes > 0 ? Math.max(0, 1 - sound.size / this.bytes) : 0 };
  }

  /** Deletes the recording from disk, after it was uploaded, queued or cancelled. Else the next start would recover it. */
  async drop(): Promise<void> {
    // A reload for a new build would find the recording, and upload it again.
    const allowReload = holdReload('sound is deleted');
    running.delete(this);
    this.unsaved.clear();
    noteUnsaved(this.notes.id);
    await this.saved();
    // The lock is released after the deletion only: another page would recover the recording.
    const removing = remove(this.notes.id).then(this.lock.release);
    await within(DISK_MS, removing).catch((error) => console.warn('the stored sound stays until the next start', error));
    allowReload();
  }

  private saved(): Promise<void> {
    return within(DISK_MS, this.saving).catch(() => undefined);
  }
}
