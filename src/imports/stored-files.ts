import type { DBSchema } from 'idb';
import { deletedUser } from '../net';
import { databaseOf } from '../net/database';
import { withLock } from '../net/lock';
import { isOwn } from '../pipeline';
import type { ImportTask } from './task';

// A confirmed file is copied to the page's own disk, so that its upload goes on after the page was closed or killed.
// The copy goes as soon as the service has the file. Each one is locked by the page that uploads it: what no page has
// locked was left behind.

interface StoredImport {
  tid: string;
  task: ImportTask;
  /** Absent when the page was killed while a large file was being copied. */
  file?: File;
  /** It must never end up with somebody else's recordings. */
  user: string;
}

interface Schema extends DBSchema {
  files: { key: string; value: StoredImport };
}

const open = databaseOf<Schema>('kx_import_files', (db) => void db.createObjectStore('files', { keyPath: 'tid' }));

type Database = Awaited<ReturnType<typeof open>>;

/** Without a disk the upload works from the chosen file alone. */
async function onDisk<Result>(step: (db: Database) => Promise<Result>): Promise<Result | undefined> {
  try {
    return await step(await open());
  } catch (error) {
    console.warn('import file store', error);
    return undefined;
  }
}

/** What this page has locked, with what gives it up. */
const locked = new Map<string, () => void>();

/** True once the file is this page's alone, for as long as it lives; false while another open page has it. */
function claim(tid: string): Promise<boolean> {
  if (locked.has(tid)) return Promise.resolve(true);
  return new Promise((resolve, reject) => {
    withLock(`kx-import-${tid}`, (isOurs) => {
      resolve(isOurs);
      return isOurs ? new Promise<void>((release) => locked.set(tid, release)) : undefined;
    }, true).catch(reject);
  });
}

/** Ends with the disk having it, also when the page is ended before it hears of that. */
async function store(db: Database, stored: StoredImport): Promise<void> {
  const change = db.transaction('files', 'readwrite');
  const written = change.store.put(stored);
  change.commit();
  await Promise.all([written, change.done]);
}

/** Whether it is there now. */
export async function keepFile(task: ImportTask, file: File): Promise<boolean> {
  const stored: StoredImport = { tid: task.tid, task: { ...task }, user: task.owner ?? '' };
  const steps = await onDisk((db) => Promise.all([
    claim(task.tid),
    // First without the file, which takes no time: should the copying be cut short, the user is asked for it again.
    store(db, stored),
    store(db, { ...stored, file }),
  ]));
  return steps !== undefined;
}

export async function dropFile(tid: string): Promise<void> {
  await onDisk((db) => db.delete('files', tid));
  locked.get(tid)?.();
  locked.delete(tid);
}

export const readFile = (tid: string) => onDisk(async (db) => (await db.get('files', tid))?.file);

/** True when another open page has the file: a copied tab begins with the rows of the one that it was copied from. */
export const isElsewhere = async (tid: string) => (await onDisk(async () => !(await claim(tid)))) === true;

/** Their user has deleted the account. */
export async function dropFilesOfDeleted(): Promise<void> {
  const deleted = deletedUser();
  if (deleted) await onDisk(async (db) => Promise.all((await db.getAll('files')).map(({ tid, user }) => user === deleted && dropFile(tid))));
}

/** Takes over this user's imports from pages that are gone. */
export async function takeLeftBehind(): Promise<ImportTask[]> {
  const taken = await onDisk(async (db) => {
    const left = (await db.getAll('files')).filter(({ tid, user }) => isOwn(user) && !locked.has(tid));
    // Another page may have sent it until just now.
    const isFree = await Promise.all(left.map(async ({ tid }) => (await claim(tid)) && (await db.getKey('files', tid)) !== undefined));
    return left.filter((_, index) => isFree[index]).map(({ task, user }) => ({ ...task, owner: user || undefined }));
  });
  return taken ?? [];
}
