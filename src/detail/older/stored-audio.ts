/*
 * Keeps downloaded recordings in an IndexedDB store, keyed by recording id. Every operation waits
 * on the one connection promise opened at load. A failed read gives undefined, just like a missing
 * entry, whereas failed saves and deletions reach the caller.
 */
import { openDB, type DBSchema } from 'idb';
import { API, whenUserLeaves } from '../../net';

// Sound that the user has kept on the device, by recording.

export interface OfflineAudioEntry {
  blob: Blob;
  size: number;
  mime: string;
  savedAt: number;
}

interface Schema extends DBSchema {
  audio: { key: string; value: OfflineAudioEntry };
}

const database = openDB<Schema>('kx_audio_db', 1, { upgrade: (db) => void db.createObjectStore('audio') });
// Whoever needs it hears of the failure.
database.catch(() => undefined);

export const storedAudio = (id: string) => database.then((db) => db.get('audio', id)).catch(() => undefined);

export async function storeAudio(id: string): Promise<void> {
  const response = await fetch(API.audioGet(id));
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const blob = await response.blob();
  // Both checks come before the write, so an error answer or an empty body can't replace an entry
  // already stored under this id.
  if (blob.size === 0) throw new Error('空音频');
  const db = await database;
  await db.put('audio', { blob, size: blob.size, mime: response.headers.get('Content-Type') ?? '', savedAt: Date.now() }, id);
}

export const deleteAudio = (id: string) => database.then((db) => db.delete('audio', id));

whenUserLeaves(() => void database.then((db) => db.clear('audio')).catch(() => undefined));
