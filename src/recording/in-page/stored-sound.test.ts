/*
 * Follows slices through StoredSound: add() keeps them in memory, background writes move them to
 * IndexedDB, whole() builds one file from both places, and drop() deletes them. Faults come from
 * mocked browser functions or from clearing the stores. Tests that need slices on disk first poll
 * until isUnsaved is false. All tests share one database, so each uses ids of its own and drops
 * its recordings.
 */
import { openDB } from 'idb';
import { afterEach, expect, test, vi } from 'vitest';
import { firefoxRecording } from '../../core/media/firefox-recording.fixture';
import { mayReload } from '../../net';
import { StoredSound } from './stored-sound';

// The mocks replace globals and prototypes, and would otherwise reach into the next test.
afterEach(() => vi.restoreAllMocks());

/** Behaves like Safari: a blob made of files on disk loses its content with them. Copies of their bytes don't. */
function loseJoinedFiles(): void {
  const fromDisk = new WeakSet<object>();
  const { get } = Object.getOwnPropertyDescriptor(IDBRequest.prototype, 'result')!;
  vi.spyOn(IDBRequest.prototype, 'result', 'get').mockImplementation(function (this: IDBRequest) {
    const result: unknown = get!.call(this);
    // Only lists of records, as getAll() gives them, are searched for blobs.
    for (const { sound } of Array.isArray(result) ? result : []) if (sound instanceof Blob) fromDisk.add(sound);
    return result;
  });
  // Inside the mock, `Blob` would mean the mock itself.
  const Real = Blob;
  vi.spyOn(window, 'Blob').mockImplementation(function (parts: BlobPart[] = [], options?: BlobPropertyBag) {
    return new Real(parts.map((part) => (part instanceof Real && fromDisk.has(part) ? '' : part)), options);
  } as never);
  // Keeps `instanceof Blob` true for real blobs while the constructor is replaced: the getter
  // above and the joining of slices both ask it.
  Object.defineProperty(window.Blob, Symbol.hasInstance, { value: (one: unknown) => one instanceof Real });
}

test('a recording of several minutes is complete after its files on disk are deleted', async () => {
  loseJoinedFiles();
  const notes = { id: 'long', mimeType: 'audio/mp4', clientRef: 'long', marks: [], draft: '', language: 'zh' };
  const sound = new StoredSound(notes);
  const said = Array.from({ length: 150 }, (_, second) => `${second} `);
  for (const [second, word] of said.entries()) sound.add(new Blob([word]), second + 1);
  const whole = await sound.whole();
  await sound.drop();
  expect(await whole.sound.text()).toBe(said.join(''));
  expect(whole.missing).toBe(0);
});

test('a recording that has lost its first half on disk keeps its first second, and reports the missing share', async () => {
  const sound = new StoredSound({ id: 'cleared', mimeType: 'audio/webm', clientRef: 'cleared', marks: [], draft: '', language: 'zh' });
  for (const word of 'abcd') sound.add(new Blob([word]), 1);
  const db = await openDB('kx_running_recordings');
  // This note is written last.
  await expect.poll(async () => (await db.get('recordings', 'cleared')) as object).toHaveProperty('beginning');
  // A slice still in memory would be written after the clearing, and survive it.
  await expect.poll(() => sound.isUnsaved).toBe(false);
  await Promise.all(['recordings', 'slices'].map((store) => db.clear(store)));
  for (const word of 'ef') sound.add(new Blob([word]), 2);
  const whole = await sound.whole();
  // The file is the copy of the first slice, 'a', from the notes in memory, then 'e' and 'f': 3 of
  // 6 bytes, so 1 - 3 / 6 is missing.
  expect([await whole.sound.text(), whole.missing]).toEqual(['aef', 0.5]);
  await sound.drop();
  db.close();
});

test('an unreadable slice costs no other slice', async () => {
  // Failed reads are counted by id for as long as the module lives, so this id must stay unique.
  const notes = { id: 'damaged', mimeType: 'audio/webm', clientRef: 'damaged', marks: [], draft: '', language: 'zh' };
  const sound = new StoredSound(notes);
  for (const [second, word] of [...'abcdef'].entries()) sound.add(new Blob([word]), second + 1);
  await expect.poll(() => sound.isUnsaved).toBe(false);
  const read = Blob.prototype.arrayBuffer;
  // The slice is recognised by its content, for a blob read from IndexedDB isn't the object that
  // was stored.
  vi.spyOn(Blob.prototype, 'arrayBuffer').mockImplementation(async function (this: Blob) {
    const bytes = await read.call(this);
    if (new TextDecoder().decode(bytes) === 'c') throw new DOMException('file is damaged', 'NotReadableError');
    return bytes;
  });
  // The first failures may be those of a slow disk.
  for (let tries = 0; tries < 2; tries++) await expect(sound.whole()).rejects.toThrow('damaged');
  // The third failure reaches MAX_READS: 'c' is given up, and reading goes on with 'd'.
  const whole = await sound.whole();
  expect([await whole.sound.text(), whole.missing]).toEqual(['abdef', expect.closeTo(1 / 6)]);
  await sound.drop();
});

test('a recording made in Firefox has its length, and can be played from anywhere', async () => {
  // joined() adds the length and the index only when the user agent names Firefox.
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Mozilla/5.0 (X11; Linux x86_64; rv:153.0) Gecko/20100101 Firefox/153.0');
  const sound = new StoredSound({ id: 'firefox', mimeType: 'audio/webm', clientRef: 'firefox', marks: [], draft: '', language: 'zh' });
  const recorded = firefoxRecording(100);
  sound.add(recorded.slice(0, 30_000), 30);
  sound.add(recorded.slice(30_000), 100);
  const whole = await sound.whole();
  await sound.drop();
  const player = new Audio(URL.createObjectURL(whole.sound));
  await player.play();
  expect(player.duration).toBeCloseTo(100, 1);
  player.currentTime = 80;
  // An error ends up in the failure message. Without one, the time must pass 80, which shows that
  // playback goes on after the jump.
  await expect.poll(() => player.error ?? player.currentTime).toBeGreaterThan(80);
  player.pause();
});

test('a reload waits for the deletion of an uploaded recording, which would be uploaded again', async () => {
  const sound = new StoredSound({ id: 'sent', mimeType: 'audio/webm', clientRef: 'sent', marks: [], draft: '', language: 'zh' });
  // Not awaited: drop() holds the reload before its first await, so the next line can already see
  // it.
  const dropping = sound.drop();
  expect(mayReload()).toBe(false);
  await dropping;
  expect(mayReload()).toBe(true);
});

test('sound that a full disk refuses is reported until the disk has it', async () => {
  const sound = new StoredSound({ id: 'full', mimeType: 'audio/webm', clientRef: 'full', marks: [], draft: '', language: 'zh' });
  const noted = () => JSON.parse(localStorage.getItem('kx_unsaved_sound') ?? '{}') as object;
  sound.add(new Blob(['said']), 60);
  await expect.poll(() => sound.isUnsaved).toBe(false);
  const refuse = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('disk full', 'QuotaExceededError');
  });
  // Its write hasn't failed yet.
  sound.add(new Blob(['more']), 61);
  expect([sound.savedSec(), noted()]).toEqual([Infinity, {}]);
  // Once refused, the answer is where the oldest unsaved slice begins, 60, and not its end, 61.
  await expect.poll(() => sound.savedSec()).toBe(60);
  sound.add(new Blob(['most']), 62);
  // add() stores the note before it returns, so nothing is polled here. The saved part still ends
  // at 60, while the length follows the newest slice.
  expect(noted()).toMatchObject({ full: { savedSec: 60, lengthSec: 62 } });
  refuse.mockRestore();
  // No new slice triggers this write.
  await expect.poll(() => sound.savedSec(), { timeout: 8000 }).toBe(Infinity);
  expect(noted()).toEqual({});
  await sound.drop();
});

test('a late slice doesn’t bring a deleted recording back', async () => {
  const notes = { mimeType: 'audio/webm', clientRef: 'deleted', marks: [], draft: '', language: 'zh' };
  const sound = new StoredSound({ ...notes, id: 'deleted' });
  sound.add(new Blob(['said']), 1);
  await sound.drop();
  // This call and the next still schedule a save, but saveAll() returns before writing, since
  // drop() has removed the recording from `running`.
  sound.add(new Blob(['late']), 2);
  sound.note({ draft: 'late' });
  // Writes of the deleted recording would come before this one.
  const next = new StoredSound({ ...notes, id: 'next' });
  next.add(new Blob(['next']), 1);
  await expect.poll(() => next.isUnsaved).toBe(false);
  const db = await openDB('kx_running_recordings');
  // Reads the keys of all recordings: one left behind by another test would fail this one.
  expect([await db.getAllKeys('recordings'), await db.getAllKeys('slices')]).toEqual([['next'], [['next', 0]]]);
  await next.drop();
  db.close();
});
