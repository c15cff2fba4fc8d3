// In a private window, Safari's databases take bytes but no files.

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
    // A full disk has no room for its bytes either.
    if ((error as DOMException).name === 'QuotaExceededError') throw error;
    await put({ bytes: await blob.arrayBuffer(), type: blob.type });
  }
}

export const asBlob = (stored: StoredBlob): Blob => (stored instanceof Blob ? stored : new Blob([stored.bytes], { type: stored.type }));

/**
 * In Safari, a file that was read from a database can't be read any more once its entry is deleted or written anew, nor
 * can what was joined of it. What is to outlive the entry is a copy.
 */
export const copyOf = async (stored: StoredBlob): Promise<Blob> => new Blob([stored instanceof Blob ? await stored.arrayBuffer() : stored.bytes], { type: stored.type });
