import { openDB } from 'idb';
import { afterEach, expect, test, vi } from 'vitest';
import { takeTurnsOnDisk } from '../../net/one-disk.fixture';
import { mayReload } from '../../net';
import { StoredSound } from './stored-sound';

takeTurnsOnDisk();

afterEach(() => vi.restoreAllMocks());

/** As in Safari: what is joined of files from the disk is lost once the disk has deleted them. Their bytes may be copied. */
function loseJoinedFiles(): void {
  const fromDisk = new WeakSet<object>();
  const { get } = Object.getOwnPropertyDescriptor(IDBRequest.prototype, 'result')!;
  vi.spyOn(IDBRequest.prototype, 'result', 'get').mockImplementation(function (this: IDBRequest) {
    const result: unknown = get!.call(this);
    for (const { sound } of Array.isArray(result) ? result : []) if (sound instanceof Blob) fromDisk.add(sound);
    return result;
  });
  const Real = Blob;
  vi.spyOn(window, 'Blob').mockImplementation(function (parts: BlobPart[] = [], options?: BlobPropertyBag) {
    return new Real(parts.map((part) => (part instanceof Real && fromDisk.has(part) ? '' : part)), options);
  } as never);
  Object.defineProperty(window.Blob, Symbol.hasInstance, { value: (one: unknown) => one instanceof Real });
}

test('a recording of several minutes is whole, whatever becomes of its files on the disk', async () => {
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

test('a recording whose first half was cleared from the disk begins with its first second, and says how much is missing', async () => {
  const sound = new StoredSound({ id: 'cleared', mimeType: 'audio/webm', clientRef: 'cleared', marks: [], draft: '', language: 'zh' });
  for (const word of 'abcd') sound.add(new Blob([word]), 1);
  const db = await openDB('kx_running_recordings');
  // The last that is written of them.
  await expect.poll(async () => (await db.get('recordings', 'cleared')) as object).toHaveProperty('beginning');
  await expect.poll(() => sound.isUnsaved).toBe(false);
  await Promise.all(['recordings', 'slices'].map((store) => db.clear(store)));
  for (const word of 'ef') sound.add(new Blob([word]), 2);
  const whole = await sound.whole();
  expect([await whole.sound.text(), whole.missing]).toEqual(['aef', 0.5]);
  await sound.drop();
  db.close();
});

test('a part that the disk can no longer read takes nothing else along', async () => {
  const notes = { id: 'damaged', mimeType: 'audio/webm', clientRef: 'damaged', marks: [], draft: '', language: 'zh' };
  const sound = new StoredSound(notes);
  for (const [second, word] of [...'abcdef'].entries()) sound.add(new Blob([word]), second + 1);
  await expect.poll(() => sound.isUnsaved).toBe(false);
  const read = Blob.prototype.arrayBuffer;
  vi.spyOn(Blob.prototype, 'arrayBuffer').mockImplementation(async function (this: Blob) {
    const bytes = await read.call(this);
    if (new TextDecoder().decode(bytes) === 'c') throw new DOMException('file is damaged', 'NotReadableError');
    return bytes;
  });
  // It may only be slow.
  for (let tries = 0; tries < 2; tries++) await expect(sound.whole()).rejects.toThrow('damaged');
  const whole = await sound.whole();
  expect([await whole.sound.text(), whole.missing]).toEqual(['abdef', expect.closeTo(1 / 6)]);
  await sound.drop();
});

test('a new build waits until what was sent is deleted: it would be taken for interrupted, and sent again', async () => {
  const sound = new StoredSound({ id: 'sent', mimeType: 'audio/webm', clientRef: 'sent', marks: [], draft: '', language: 'zh' });
  const dropping = sound.drop();
  expect(mayReload()).toBe(false);
  await dropping;
  expect(mayReload()).toBe(true);
});

test('what a full disk refuses is told until the disk has taken it', async () => {
  const sound = new StoredSound({ id: 'full', mimeType: 'audio/webm', clientRef: 'full', marks: [], draft: '', language: 'zh' });
  const noted = () => JSON.parse(localStorage.getItem('kx_unsaved_sound') ?? '{}') as object;
  sound.add(new Blob(['said']), 60);
  await expect.poll(() => sound.isUnsaved).toBe(false);
  const refuse = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('disk full', 'QuotaExceededError');
  });
  // On its way there.
  sound.add(new Blob(['more']), 61);
  expect([sound.savedSec(), noted()]).toEqual([Infinity, {}]);
  await expect.poll(() => sound.savedSec()).toBe(60);
  sound.add(new Blob(['most']), 62);
  expect(noted()).toMatchObject({ full: { savedSec: 60, lengthSec: 62 } });
  refuse.mockRestore();
  // The recording has ended: no further second comes.
  await expect.poll(() => sound.savedSec(), { timeout: 8000 }).toBe(Infinity);
  expect(noted()).toEqual({});
  await sound.drop();
});

test('what a slow recorder still gives after its recording was deleted stays deleted', async () => {
  const notes = { mimeType: 'audio/webm', clientRef: 'deleted', marks: [], draft: '', language: 'zh' };
  const sound = new StoredSound({ ...notes, id: 'deleted' });
  sound.add(new Blob(['said']), 1);
  await sound.drop();
  sound.add(new Blob(['late']), 2);
  sound.note({ draft: 'late' });
  // Its steps would come before those of a later recording.
  const next = new StoredSound({ ...notes, id: 'next' });
  next.add(new Blob(['next']), 1);
  await expect.poll(() => next.isUnsaved).toBe(false);
  const db = await openDB('kx_running_recordings');
  expect([await db.getAllKeys('recordings'), await db.getAllKeys('slices')]).toEqual([['next'], [['next', 0]]]);
  await next.drop();
  db.close();
});
