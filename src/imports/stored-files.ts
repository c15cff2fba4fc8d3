import { openDB, type DBSchema } from 'idb';
import { isOwn } from '../pipeline';
import type { ImportTask } from './task';

// A confirmed file is copied to the page's own disk, so that its upload goes on after the page was closed or killed.
// The copy goes as soon as the service has the file. Every page holds a lock for its life: what belongs to a page
// whose lock is free was left behind.

interface StoredImport {
  tid: string;
  task: ImportTask;
  file: File;
  /** The page that uploads it. */
  owner: string;
  /** It must never end up with somebody else's recordings. */
  user: string;
}

interface Schema extends DBSchema {
  files: { key: string; value: StoredImport };
}

const owner = `kx-imports-${crypto.randomUUID()}`;
const locked = new Promise<void>((resolve) => {
  void navigator.locks.request(owner, () => {
    resolve();
    return new Promise<never>(() => undefined);
  });
});

const open = () => openDB<Schema>('kx_import_files', 1, { upgrade: (db) => void db.createObjectStore('files', { keyPath: 'tid' }) });

let database: ReturnType<typeof open> | null = null;

/** A failed open is tried again by the next step; without a disk the upload works from the chosen file alone. */
async function onDisk<Result>(step: (db: Awaited<ReturnType<typeof open>>) => Promise<Result>): Promise<Result | undefined> {
  try {
    await locked;
    return await step(await (database ??= open()));
  } catch (error) {
    database = null;
    console.warn('import file store', error);
    return undefined;
  }
}

export const keepFile = (task: ImportTask, file: File) => onDisk((db) => db.put('files', { tid: task.tid, task: { ...task }, file, owner, user: task.owner ?? '' }));

export const dropFile = (tid: string) => onDisk((db) => db.delete('files', tid));

export const readFile = (tid: string) => onDisk(async (db) => (await db.get('files', tid))?.file);

/** Takes over this user's imports from pages that are gone. */
export async function takeLeftBehind(): Promise<ImportTask[]> {
  const { held = [] } = await navigator.locks.query();
  const alive = new Set(held.map(({ name }) => name));
  const taken = await onDisk(async (db) => {
    const change = db.transaction('files', 'readwrite');
    const found = (await change.store.getAll()).filter((stored) => isOwn(stored.user) && !alive.has(stored.owner));
    await Promise.all([...found.map((stored) => change.store.put({ ...stored, owner })), change.done]);
    return found.map(({ task, user }) => ({ ...task, owner: user || undefined }));
  });
  return taken ?? [];
}
