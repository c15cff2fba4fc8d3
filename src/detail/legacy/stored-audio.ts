import { openDB, type DBSchema, type IDBPDatabase } from 'idb';
import { API, dataOwner, fetchFile } from '../../net';
import { KEPT_AUDIO } from '../../net/user-data';

// Audio that the user has stored on this device, by recording.

export interface OfflineAudioEntry {
  blob: Blob;
  size: number;
  mime: string;
  savedAt: number;
}

interface Schema extends DBSchema {
  audio: { key: string; value: OfflineAudioEntry };
}

/** Closes the database after each step: an open one couldn't be deleted at sign-out. */
async function onDisk<Result>(step: (db: IDBPDatabase<Schema>) => Promise<Result>): Promise<Result> {
  const db = await openDB<Schema>(KEPT_AUDIO, 1, { upgrade: (db) => void db.createObjectStore('audio') });
  return step(db).finally(() => db.close());
}

export const storedAudio = (id: string) => onDisk((db) => db.get('audio', id)).catch(() => undefined);

export async function storeAudio(id: string): Promise<void> {
  const owner = dataOwner();
  const response = await fetchFile(API.audioGet(id)).catch(() => {
    throw new Error('网络不稳');
  });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const blob = await response.blob();
  if (blob.size === 0) throw new Error('空音频');
  // After a sign-out during the download, nothing is stored.
  if (dataOwner() !== owner) throw new Error('已退出登录');
  await onDisk((db) =>
    db.put('audio', { blob, size: blob.size, mime: response.headers.get('Content-Type') ?? '', savedAt: Date.now() }, id),
  );
}

export const deleteAudio = (id: string) => onDisk((db) => db.delete('audio', id));
