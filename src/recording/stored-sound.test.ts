/*
 * Checks that the sound which StoredSound gives back can still be read after its slices were
 * deleted from the disk. The database is used as it is; only the reading of results and the
 * joining of Blobs are replaced, to imitate a browser that loses such files.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { StoredSound } from './stored-sound';

afterEach(() => vi.restoreAllMocks());

/** As in Safari: what is joined of files from the disk is lost once the disk has deleted them. Their bytes may be copied. */
function loseJoinedFiles(): void {
  const fromDisk = new WeakSet<object>();
  const { get } = Object.getOwnPropertyDescriptor(IDBRequest.prototype, 'result')!;
  vi.spyOn(IDBRequest.prototype, 'result', 'get').mockImplementation(function (this: IDBRequest) {
    const result: unknown = get!.call(this);
    // Only lists are searched, as getAll returns them; the result of a single get isn't marked.
    for (const { sound } of Array.isArray(result) ? result : []) if (sound instanceof Blob) fromDisk.add(sound);
    return result;
  });
  const Real = Blob;
  vi.spyOn(window, 'Blob').mockImplementation(function (parts: BlobPart[] = [], options?: BlobPropertyBag) {
    return new Real(parts.map((part) => (part instanceof Real && fromDisk.has(part) ? '' : part)), options);
  } as never);
  // Code that asks `instanceof Blob` now meets the spy, which must still recognise real Blobs.
  Object.defineProperty(window.Blob, Symbol.hasInstance, { value: (one: unknown) => one instanceof Real });
}

test('a recording of several minutes is whole, whatever becomes of its files on the disk', async () => {
  loseJoinedFiles();
  const notes = { id: 'long', mimeType: 'audio/mp4', clientRef: 'long', marks: [], draft: '', language: 'zh' };
  const sound = new StoredSound(notes);
  const said = Array.from({ length: 150 }, (_, second) => `${second} `);
  for (const [second, word] of said.entries()) sound.add(new Blob([word]), second + 1);
  const whole = await sound.whole();
  // Deleting comes before reading: a result that still leaned on the stored files would come out
  // shorter here.
  await sound.drop();
  expect(await whole.text()).toBe(said.join(''));
});
