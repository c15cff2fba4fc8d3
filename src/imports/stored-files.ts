import type { DBSchema } from 'idb';
import { deletedUser } from '../net';
import { databaseOf } from '../net/database';
import { holdLock } from '../net/lock';
import { isOwn } from '../pipeline';
import type { ImportTask } from './task';

// Copies of the imported files, kept until their upload, so that the next page can go on after this one was closed or
// killed. The uploading page holds a lock for each copy: one without a lock was left behind.

interface StoredImport {
  tid: string;
  task: ImportTask;
  /** Absent when the page was killed during the copying. */
  file?: File;
  /** The owner; "" for a guest. */
  user: string;
}

interface Schema extends DBSchema {
  files: { key: string; value: StoredImport };
}

const open = databaseOf<Schema>('kx_import_files', (db) => void db.createObjectStore('files', { keyPath: 'tid' }));

type Database = Awaited<ReturnType<typeof open>>;

/** Undefined when the disk fails: the upload then uses the chosen file. */
async function onDisk<Result>(step: (db: Database) => Promise<Result>): Promise<Result | undefined> {
  try {
    return await step(await open());
  } catch (error) {
    console.warn('import file store', error);
    return undefined;
  }
}

/** The locks of this page, with the functions that release them. */
const locked = new Map<string, () => void>();

/** Locks a file for the life of this page. False when another open page has the lock. */
async function claim(tid: string): Promise<boolean> {
  if (locked.has(tid)) return true;
  const { acquired, release } = holdLock(`kx-import-${tid}`, true);
  const isOurs = await acquired;
  if (isOurs) locked.set(tid, release);
  return isOurs;
}

/** Commits at once, so that the write succeeds even when the page ends before its result arrives. */
async function store(db: Database, stored: StoredImport): Promise<void> {
  const change = db.transaction('files', 'readwrite');
  const written = change.store.put(stored);
  change.commit();
  await Promise.all([written, change.done]);
}

/** Copies a file to disk; false when that fails. */
export async function keepFile(task: ImportTask, file: File): Promise<boolean> {
  const stored: StoredImport = { tid: task.tid, task: { ...task }, user: task.owner ?? '' };
  const steps = await onDisk((db) => Promise.all([
    claim(task.tid),
    // First without the file, which is quick: when the copying is interrupted, the next page can ask for the file.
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

/** True when another open page has the file: a duplicated tab starts with a copy of the task list. */
export const isElsewhere = async (tid: string) => (await onDisk(async () => !(await claim(tid)))) === true;

/** Deletes the files of a user who has deleted their account. */
export async function dropFilesOfDeleted(): Promise<void> {
  const deleted = deletedUser();
  if (!deleted) return;
  await onDisk(async (db) => {
    const files = await db.getAll('files');
    await Promise.all(files.filter(({ user }) => user === deleted).map(({ tid }) => dropFile(tid)));
  });
}

/** Locks and returns the present user's imports of ended pages. */
export async function takeLeftBehind(): Promise<ImportTask[]> {
  const taken = await onDisk(async (db) => {
    const left = (await db.getAll('files')).filter(({ tid, user }) => isOwn(user) && !locked.has(tid));
    // The last owner of the lock may have finished the upload, and deleted the file.
    const hasFile = async (tid: string) => (await db.getKey('files', tid)) !== undefined;
    const isFree = await Promise.all(left.map(async ({ tid }) => (await claim(tid)) && hasFile(tid)));
    return left.filter((_, index) => isFree[index]).map(({ task, user }) => ({ ...task, owner: user || undefined }));
  });
  return taken ?? [];
}
