/*
 * Checks that recordings survive a browser that denies the database, has a full disk, or refuses,
 * empties or can't read blobs. Spies make single browser methods misbehave while the tests go
 * through the store's own functions. The spies are undone after each test but stored items stay,
 * which is why later tests look up their item by its title.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { whenReloadIsSafe } from '../../net';
import { addUpload, allUploads, editUpload, findUpload, heldIds, newId, removeUpload } from './upload-store';
import type { NewUpload, QueuedUpload } from './upload-store';

afterEach(() => vi.restoreAllMocks());

const soundOf = (item: QueuedUpload) => (item.type === 'web' ? item.payload.blob : undefined);
const web = (payload: object) => ({ type: 'web', retries: 0, nextRetryAt: 0, createdAt: 0, payload }) as NewUpload;

test('ids grow, even within a millisecond and after the clock was set back', () => {
  const now = Date.now();
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now);
  const ids = Array.from({ length: 9 }, newId);
  // An hour back: an id taken from the clock alone would now be smaller than the nine before it.
  clock.mockReturnValue(now - 3_600_000);
  ids.push(newId());
  expect(ids.every((id, place) => place === 0 || id > ids[place - 1]!)).toBe(true);
});

test('a recording is held and listed even when the browser denies the page a database', async () => {
  vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new DOMException('denied', 'SecurityError');
  });
  // False tells that the item didn't reach the database. It is listed all the same, from memory.
  expect(await addUpload(newId(), web({ title: '会' }))).toBe(false);
  expect(await allUploads()).toMatchObject([{ payload: { title: '会' } }]);
});

test('a reload that waits for an unsaved recording begins when nothing counts as unsaved any more', async () => {
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('disk is full', 'QuotaExceededError');
  });
  const drop = vi.fn();
  await addUpload(newId(), web({ title: '留' }), { savedSec: () => 0, drop });
  // The expectations run inside the callback because they concern the moment of the reload: by
  // then, nothing may be held and `drop` must have been called.
  const reload = vi.fn(() => {
    expect(heldIds()).toEqual([]);
    expect(drop).toHaveBeenCalledOnce();
  });
  whenReloadIsSafe(reload);
  // Removes whatever is held, also what an earlier test may have left in memory: any held item
  // would delay the reload.
  for (const id of heldIds()) await removeUpload(id);
  // `toHaveReturned` rather than `toHaveBeenCalled`: a failed expectation inside the callback
  // throws, and then it hasn't returned.
  await vi.waitFor(() => expect(reload).toHaveReturned());
});

test('a failed upload keeps its sound', async () => {
  // Behaves like Safari: a blob from the database loses its content when its entry is overwritten.
  const fromDisk = new WeakSet<Blob>();
  const { get } = Object.getOwnPropertyDescriptor(IDBRequest.prototype, 'result')!;
  // A blob read from the database comes out through this getter, so it is marked here. `function`
  // instead of an arrow, as `this` must be the request.
  vi.spyOn(IDBRequest.prototype, 'result', 'get').mockImplementation(function (this: IDBRequest) {
    const result = get!.call(this);
    if (result?.payload?.blob) fromDisk.add(result.payload.blob);
    return result;
  });
  const { put } = IDBObjectStore.prototype;
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, item: QueuedUpload) {
    // Only the very blob that was read is lost; a new one with the same bytes is stored intact.
    const isLost = fromDisk.has(soundOf(item)!);
    return put.call(this, isLost ? { ...item, payload: { ...item.payload, blob: new Blob() } } : item);
  });
  await addUpload(newId(), web({ title: '谈', blob: new Blob(['said']) }));
  const { id } = (await allUploads()).find(({ payload }) => payload.title === '谈')!;
  const find = async () => (await findUpload(id))!;
  await editUpload(id, () => ({ retries: 1 }));
  const item = await find();
  expect(item.retries).toBe(1);
  // Had the edit put back the blob that it read, the text would be empty.
  expect(await soundOf(item)!.text()).toBe('said');
});

test('a recording that is deleted while its sound is copied stays deleted', async () => {
  // As in Safari's private windows, the database refuses blobs: their bytes are copied first.
  const { put } = IDBObjectStore.prototype;
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, item: QueuedUpload) {
    if (soundOf(item) instanceof Blob) throw new DOMException('no blobs', 'DataCloneError');
    return put.call(this, item);
  });
  let copied = (_bytes: ArrayBuffer) => {};
  // The copy stays unfinished until the test calls `copied`, which leaves time to delete the item
  // in the middle of it.
  const copying = vi.spyOn(Blob.prototype, 'arrayBuffer').mockReturnValue(new Promise((resolve) => (copied = resolve)));
  const id = newId();
  const stored = addUpload(id, web({ title: '删', blob: new Blob(['said']) }));
  // Without this wait, the removal might come before the copying, and the test would miss the
  // case.
  await vi.waitFor(() => expect(copying).toHaveBeenCalled());
  await removeUpload(id);
  // Now the store can go on to write the copied bytes, which must not bring the deleted item back.
  copied(new ArrayBuffer(4));
  await stored;
  expect(await findUpload(id)).toBeUndefined();
});

test('an item with unreadable sound can be changed, and keeps the sound', async () => {
  await addUpload(newId(), web({ title: '坏', blob: new Blob(['said']) }));
  const { id } = (await allUploads()).find(({ payload }) => payload.title === '坏')!;
  const find = async () => (await findUpload(id))!;
  // This spy only records calls; the real `put` still runs.
  const put = vi.spyOn(IDBObjectStore.prototype, 'put');
  const reading = vi.spyOn(Blob.prototype, 'arrayBuffer').mockRejectedValue(new DOMException('file is damaged', 'NotReadableError'));
  await editUpload(id, ({ retries }) => ({ retries: retries + 1 }));
  await editUpload(id, ({ retries }) => ({ retries: retries + 1, failed: true }));
  // Two retries: the second edit built on the result of the first, although neither was written
  // with `put`.
  expect(await find()).toMatchObject({ retries: 2, failed: true });
  expect(put).not.toHaveBeenCalled();
  reading.mockRestore();
  // Once the sound is readable again, the count goes on from 2 to 3, and the new `failed: false`
  // must win over the earlier true.
  await editUpload(id, ({ retries }) => ({ retries: retries + 1, failed: false }));
  expect(await find()).toMatchObject({ retries: 3, failed: false });
  expect(await soundOf(await find())!.text()).toBe('said');
});

test('on a full disk, a failed upload can still be changed', async () => {
  await addUpload(newId(), web({ title: '满', blob: new Blob(['said']) }));
  const { id } = (await allUploads()).find(({ payload }) => payload.title === '满')!;
  const find = async () => (await findUpload(id))!;
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('disk is full', 'QuotaExceededError');
  });
  const tried = vi.fn(({ retries }: QueuedUpload) => ({ retries: retries + 1, nextRetryAt: 9 }));
  await editUpload(id, tried);
  // The failed write must not make the store apply the change again: `retries` would become 2.
  expect(tried).toHaveBeenCalledOnce();
  await editUpload(id, () => ({ failed: true }));
  // The second edit names only `failed`; the values of the first must remain beside it.
  expect(await find()).toMatchObject({ retries: 1, nextRetryAt: 9, failed: true });
});
