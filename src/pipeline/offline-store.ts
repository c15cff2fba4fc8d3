import type { NativeUploadPayload, WebUploadPayload } from './types';

// Recordings that wait for their upload, with their audio. The names and shapes are those of earlier versions: what
// they stored is sent by this one.

export interface StoredUpload {
  /** Rises in the order in which recordings were stored. */
  id: number;
  retries: number;
  maxRetries?: number;
  nextRetryAt: number;
  createdAt: number;
  lastError?: string;
  /** No longer sent by itself. */
  failed?: boolean;
  /** The service refused it for good. */
  terminal?: boolean;
  lastAttemptAt?: number;
  /** Which scan or page sends it at the moment, and until when that counts. */
  leaseOwner?: string;
  leaseUntil?: number;
  lastTrigger?: string;
}

export type OfflineUpload = StoredUpload & ({ type: 'web'; payload: WebUploadPayload } | { type: 'native'; payload: NativeUploadPayload });

/** The store gives the id. */
export type NewUpload = Omit<OfflineUpload, 'id'>;

const DATABASE = 'kx_offline_queue_v1';
const STORE = 'uploads';

let opened: Promise<IDBDatabase> | null = null;

function open(): Promise<IDBDatabase> {
  opened ??= new Promise<IDBDatabase>((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1);
    request.onupgradeneeded = () => {
      request.result.createObjectStore(STORE, { keyPath: 'id', autoIncrement: true }).createIndex('by_next_retry_at', 'nextRetryAt');
    };
    request.onsuccess = () => {
      request.result.onclose = forget;
      resolve(request.result);
    };
    request.onerror = () => reject(request.error);
  }).catch((error) => {
    forget();
    throw error;
  });
  return opened;
}

/** A lost or failed connection is opened anew by the next operation. */
function forget(): void {
  opened = null;
}

/** Resolves with what `work` left in its last request, once the transaction is on disk. */
async function transact<Result>(mode: IDBTransactionMode, work: (uploads: IDBObjectStore) => IDBRequest<Result>): Promise<Result> {
  const database = await open();
  return new Promise((resolve, reject) => {
    const transaction = database.transaction(STORE, mode, { durability: 'strict' });
    const request = work(transaction.objectStore(STORE));
    transaction.oncomplete = () => resolve(request.result);
    transaction.onabort = () => reject(transaction.error);
  });
}

export async function addUpload(item: NewUpload): Promise<number> {
  return (await transact('readwrite', (uploads) => uploads.add(item))) as number;
}

/** All of them, oldest first. */
export function allUploads(): Promise<OfflineUpload[]> {
  return transact('readonly', (uploads) => uploads.getAll() as IDBRequest<OfflineUpload[]>);
}

export async function removeUpload(id: number): Promise<void> {
  await transact('readwrite', (uploads) => uploads.delete(id));
}

/**
 * Changes an item in one transaction with reading it, so that nobody's change is overwritten and a removed item
 * doesn't come back. False when it is gone or `edit` wants no change.
 */
export async function editUpload(id: number, edit: (item: OfflineUpload) => Partial<StoredUpload> | null): Promise<boolean> {
  let changed = false;
  await transact('readwrite', (uploads) => {
    const reading = uploads.get(id) as IDBRequest<OfflineUpload | undefined>;
    reading.onsuccess = () => {
      const change = reading.result && edit(reading.result);
      if (!change) return;
      uploads.put({ ...reading.result, ...change });
      changed = true;
    };
    return reading;
  });
  return changed;
}
