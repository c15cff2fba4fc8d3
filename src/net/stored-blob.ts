// IndexedDB stores no blobs in Safari's private windows, only their bytes.

interface Bytes {
  bytes: ArrayBuffer;
  type: string;
}

export type StoredBlob = Blob | Bytes;

/** Stores a file with `put`, as its bytes when that is refused. */
export async function putBlob(blob: Blob, put: (stored: StoredBlob) => Promise<unknown>): Promise<void> {
  try {
    await put(blob);
  } catch (error) {
    // On a full disk the bytes don't fit either.
    if ((error as DOMException).name === 'QuotaExceededError') throw error;
    await put({ bytes: await blob.arrayBuffer(), type: blob.type });
  }
}

export const asBlob = (stored: StoredBlob): Blob => (stored instanceof Blob ? stored : new Blob([stored.bytes], { type: stored.type }));

/**
 * A copy that stays readable after its database entry is deleted or overwritten. In Safari, the stored blob itself
 * doesn't, nor does a blob made of it.
 */
export const copyOf = async (stored: StoredBlob): Promise<Blob> =>
  new Blob([stored instanceof Blob ? await stored.arrayBuffer() : stored.bytes], { type: stored.type });
