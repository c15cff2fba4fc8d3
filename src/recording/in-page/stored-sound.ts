import { onReturn } from '../../core/moments/on-return';
import { emit } from '../../core';
import { holdReload, within } from '../../net';
import { DISK_MS } from '../../net/database';
import type { RecordersCopy } from '../../pipeline';
import { noteUnsaved } from './unsaved-notes';
import { ownRecording, type Ownership } from './ownership';
import { joined, open, putSlice, readWhatIsLeft, remove, type Slice, type StoredNotes } from './sound-on-disk';

/** What this page records or still sends. */
const running = new Set<StoredSound>();

/** True while something of it would end with the page. */
export const hasUnsavedSound = () => [...running].some((sound) => sound.isUnsaved);

// Whoever has cleared up comes back from elsewhere, and a hidden page's timers sleep.
onReturn(() => running.forEach((sound) => sound.save()));

/** What hasn't reached the disk by then may never do so. */
const SLOW_MS = 5000;
/** Once the recording has ended, no further second asks the disk again. */
const AGAIN_MS = 5000;

interface Unsaved {
  slice: Slice;
  /** The recording's length before this slice. */
  from: number;
  since: number;
}

/** Writes a recording to the disk while it runs, second by second, so that a killed page loses nothing that was said before. */
export class StoredSound implements RecordersCopy {
  /** What isn't on disk: just arrived, or refused by a full disk. */
  private readonly unsaved = new Map<number, Unsaved>();
  private readonly ownership: Ownership;
  private savedNotes?: StoredNotes;
  private saving: Promise<void>;
  /** A step that hasn't begun takes along whatever comes until then. */
  private willSave = false;
  private again = 0;
  private count = 0;
  private bytes = 0;
  private lengthSec = 0;
  private readonly begunAt = Date.now();
  /** The last write was refused. */
  private isRefused = false;
  private wasSafe = true;

  constructor(private notes: StoredNotes) {
    running.add(this);
    this.ownership = ownRecording(notes.id, () => this.note({}));
    this.saving = this.ownership.begun;
    // When space runs out, the system clears what isn't marked as lasting.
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

  /** Keeps marks and words up to date, in case that the page is killed. */
  note(changed: Partial<StoredNotes>): void {
    this.notes = { ...this.notes, ...changed };
    this.save();
  }

  /** A full disk never ends the recording: what it refuses stays in memory and is tried again with the next slice. */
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
        clearTimeout(this.again);
        if (running.has(this)) this.again = window.setTimeout(() => this.save(), AGAIN_MS);
      })
      .then(() => this.noteUnsaved());
  }

  /** The lists say where the sound is, and the next start what is missing. */
  private noteUnsaved(): void {
    if (!running.has(this)) return;
    const [savedSec, { id, owner }, { lengthSec, begunAt }] = [this.savedSec(), this.notes, this];
    const isSafe = savedSec === Infinity;
    if (!isSafe || !this.wasSafe) noteUnsaved(id, isSafe ? undefined : { owner, begunAt, savedSec, lengthSec });
    if (isSafe !== this.wasSafe) emit('offline-changed');
    this.wasSafe = isSafe;
  }

  private async saveAll(): Promise<void> {
    const db = await open();
    // A slow recorder may give its last second after the recording was deleted: that must not bring it back.
    if (!running.has(this)) return;
    const { notes } = this;
    if (notes !== this.savedNotes) await db.put('recordings', { ...notes, savedAt: Date.now() });
    this.savedNotes = notes;
    for (const { slice } of this.unsaved.values()) {
      await putSlice(slice);
      this.unsaved.delete(slice.number);
    }
  }

  /** All of the sound, or what is left of it: whoever tidies up the browser may have cleared the disk. Rejects while that may still give its part. */
  async whole(): Promise<{ sound: Blob; missing: number }> {
    // What is just being joined can't be read.
    if (this.unsaved.size < this.count) await this.saved();
    const unsaved = [...this.unsaved.values()].map(({ slice }) => slice);
    const stored = unsaved.length < this.count ? (await readWhatIsLeft(this.notes.id)).readable : [];
    // Some may have reached the disk meanwhile.
    const next = Math.max(0, ...stored.map(({ number, until = number + 1 }) => until));
    const sound = joined([...stored, ...unsaved.filter(({ number }) => number >= next)], this.notes);
    return { sound, missing: this.bytes > 0 ? Math.max(0, 1 - sound.size / this.bytes) : 0 };
  }

  /** Deletes it from the disk: it was uploaded, queued or cancelled. Until then the next start would take care of it. */
  async drop(): Promise<void> {
    // A new build that has waited for the end of the recording would take it for interrupted, and send it again.
    const allowReload = holdReload('sound is deleted');
    running.delete(this);
    this.unsaved.clear();
    noteUnsaved(this.notes.id);
    await this.saved();
    // What can't be deleted stays this page's, or another one would take it up.
    const removing = remove(this.notes.id).then(this.ownership.end);
    await within(DISK_MS, removing).catch((error) => console.warn('the stored sound stays until the next start', error));
    allowReload();
  }

  private saved(): Promise<void> {
    return within(DISK_MS, this.saving).catch(() => undefined);
  }
}
