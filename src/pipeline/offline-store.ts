import { openDB, type DBSchema, type IDBPDatabase } from 'idb';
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
  /** Who recorded it; absent for nobody in particular and in items of older versions. */
  userId?: string;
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

interface Schema extends DBSchema {
  uploads: { key: number; value: OfflineUpload; indexes: { by_next_retry_at: number } };
}

let database: Promise<IDBPDatabase<Schema>> | null = null;

/** A lost or failed connection is opened anew by the next operation. */
function open(): Promise<IDBPDatabase<Schema>> {
  const forget = () => {
    database = null;
  };
  database ??= openDB<Schema>('kx_offline_queue_v1', 1, {
    upgrade(db) {
      db.createObjectStore('uploads', { keyPath: 'id', autoIncrement: true }).createIndex('by_next_retry_at', 'nextRetryAt');
    },
    terminated: forget,
  }).catch((error) => {
    forget();
    throw error;
  });
  return database;
}

/** Its `done` means that the change has reached the disk. */
async function change() {
  return (await open()).transaction('uploads', 'readwrite', { durability: 'strict' });
}

export async function addUpload(item: NewUpload): Promise<void> {
  const { store, done } = await change();
  await Promise.all([store.add(item as OfflineUpload), done]);
}

/** All of them, oldest first. */
export async function allUploads(): Promise<OfflineUpload[]> {
  return (await open()).getAll('uploads');
}

export async function removeUpload(id: number): Promise<void> {
  const { store, done } = await change();
  await Promise.all([store.delete(id), done]);
}

/**
 * Changes an item in one transaction with reading it, so that nobody's change is overwritten and a removed item
 * doesn't come back. False when it is gone or `edit` wants no change.
 */
export async function editUpload(id: number, edit: (item: OfflineUpload) => Partial<StoredUpload> | null): Promise<boolean> {
  const { store, done } = await change();
  const item = await store.get(id);
  const edited = item && edit(item);
  if (edited) await store.put({ ...item, ...edited });
  await done;
  return Boolean(edited);
}
