/*
 * Checks that putBlob falls back to bytes and asBlob rebuilds text and type.
 */
import { expect, test } from 'vitest';
import { asBlob, putBlob, type StoredBlob } from './stored-blob';

test('sound is stored completely by a database that refuses blobs', async () => {
  let stored: StoredBlob | undefined;
  await putBlob(new Blob(['sound'], { type: 'audio/mp4' }), async (value) => {
    // Under the name QuotaExceededError, putBlob would rethrow this instead of trying the bytes.
    if (value instanceof Blob) throw new DOMException('Error preparing Blob/File data to be stored in object store', 'UnknownError');
    stored = structuredClone(value);
  });
  const sound = asBlob(stored!);
  expect([await sound.text(), sound.type]).toEqual(['sound', 'audio/mp4']);
});
