/*
 * Makes opening the database fail and checks that the upload, though reported as not stored, is
 * still listed from the page's memory.
 */
import { expect, test, vi } from 'vitest';
import { addUpload, allUploads, type NewUpload } from './offline-store';

test('where the browser denies the page a store, a recording is still held and listed', async () => {
  vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new DOMException('denied', 'SecurityError');
  });
  expect(await addUpload({ type: 'web', retries: 0, nextRetryAt: 0, createdAt: 0, payload: { title: '会' } } as NewUpload)).toBe(false);
  expect(await allUploads()).toMatchObject([{ payload: { title: '会' } }]);
});
