import type { DBSchema } from 'idb';
import { holdReload, within } from '../net';
import { databaseOf, DISK_MS } from '../net/database';
import { asBlob, copyOf, putBlob, type StoredBlob } from '../net/stored-blob';
import type { NativeUploadPayload, WebUploadPayload } from './types';

// Recordings that wait for their upload, with their audio. The names and shapes are those of earlier versions: what
// they stored is sent by this one. What the disk refuses, or doesn't answer for, this page keeps in its memory, where
// it is listed and sent like the others, and tries to store again.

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
}

export type OfflineUpload = StoredUpload & ({ type: 'web'; payload: WebUploadPayload } | { type: 'native'; payload: NativeUploadPayload });

export type NewUpload = Omit<OfflineUpload, 'id'>;

interface Schema extends DBSchema {
  uploads: { key: number; value: OfflineUpload; indexes: { by_next_retry_at: number } };
}

/** A long recording takes its time to be written. */
const WRITE_MS = 30_000;

const open = databaseOf<Schema>('kx_offline_queue_v1', (db) => {
  db.createObjectStore('uploads', { keyPath: 'id', autoIncrement: true }).createIndex('by_next_retry_at', 'nextRetryAt');
});

/** Its `done` means that the change has reached the disk. */
async function change() {
  return (await open()).transaction('uploads', 'readwrite', { durability: 'strict' });
}

interface Held {
  item: OfflineUpload;
  writing: Promise<void> | null;
  /** The disk has no room for it, or doesn't answer. */
  isRefused?: true;
  /** Runs once the recording is on the disk, with the service, or deleted. */
  release: () => void;
}

const held = new Map<number, Held>();

function letGo(id: number): void {
  held.get(id)?.release();
  held.delete(id);
}

/** Rises from one to the next, also over earlier versions' small numbers, and differs between open pages. */
const newId = () => Date.now() * 1000 + Math.floor(Math.random() * 1000);

/** True once it is on the disk. Until then this page holds it; `whenSafe` runs when it no longer has to. */
export function addUpload(item: NewUpload, whenSafe: () => void = () => undefined): Promise<boolean> {
  const id = newId();
  const allowReload = holdReload('unsaved recording');
  const release = () => {
    allowReload();
    whenSafe();
  };
  held.set(id, { item: { ...item, id } as OfflineUpload, writing: null, release });
  return store(id);
}

async function store(id: number): Promise<boolean> {
  const one = held.get(id);
  if (!one) return true;
  one.writing ??= write(one.item).finally(() => (one.writing = null));
  return within(WRITE_MS, one.writing).then(() => true, () => !(one.isRefused = true));
}

async function put(item: OfflineUpload): Promise<void> {
  const { store: uploads, done } = await change();
  await Promise.all([uploads.put(item), done]);
}

async function write(item: OfflineUpload): Promise<void> {
  if (item.type === 'web' && item.payload.blob) await putBlob(item.payload.blob, (blob) => put(withSound(item, blob)));
  else await put(item);
  letGo(item.id);
}

/** The sound may be stored as its bytes; only this module ever sees it so. */
const withSound = (item: OfflineUpload, sound: StoredBlob) => ({ ...item, payload: { ...item.payload, blob: sound } }) as OfflineUpload;

/** Changes of items whose sound can't be read now, or finds no room to be written with them. The next start may have it, and the room. */
const unwritten = new Map<number, Partial<StoredUpload>>();

function asSent(stored: OfflineUpload): OfflineUpload {
  const item = { ...stored, ...unwritten.get(stored.id) } as OfflineUpload;
  return item.type === 'web' && item.payload.blob ? withSound(item, asBlob(item.payload.blob)) : item;
}

/** Tries to store what only this page holds. */
export async function storeHeld(): Promise<void> {
  await Promise.all(heldIds().map(store));
}

export const heldIds = () => [...held.keys()];
export const isRefused = (id: number) => held.get(id)?.isRefused === true;

/** All of them, oldest first. */
export async function allUploads(): Promise<OfflineUpload[]> {
  const stored = await open().then((db) => within(DISK_MS, db.getAll('uploads'))).then((items) => items.map(asSent)).catch((): OfflineUpload[] => []);
  const unsaved = [...held.values()].map(({ item }) => item).filter(({ id }) => !stored.some((one) => one.id === id));
  return [...stored, ...unsaved];
}

/** As it stands now; nothing when it is gone or can't be read. */
export async function findUpload(id: number): Promise<OfflineUpload | undefined> {
  return held.get(id)?.item ?? open().then((db) => within(DISK_MS, db.get('uploads', id))).then((item) => item && asSent(item)).catch(() => undefined);
}

export async function removeUpload(id: number): Promise<void> {
  letGo(id);
  const { store: uploads, done } = await change();
  await Promise.all([uploads.delete(id), done]);
}

/**
 * Changes an item in one transaction with reading it, so that nobody's change is overwritten and a removed item
 * doesn't come back. False when it is gone or `edit` wants no change.
 */
export async function editUpload(id: number, edit: (item: OfflineUpload) => Partial<StoredUpload> | null): Promise<boolean> {
  const one = held.get(id);
  if (one) {
    const edited = edit(one.item);
    Object.assign(one.item, edited);
    return edited !== null;
  }
  const found = await (await open()).get('uploads', id);
  if (!found) return false;
  let edited: Partial<StoredUpload> | null | undefined;
  try {
    // A transaction doesn't wait for the copy.
    const sound = found.type === 'web' && found.payload.blob instanceof Blob ? await copyOf(found.payload.blob) : undefined;
    const { store: uploads, done } = await change();
    const stored = await uploads.get(id);
    if (!stored) return false;
    const item = { ...stored, ...unwritten.get(id) } as OfflineUpload;
    edited = edit(item);
    await Promise.all([edited && uploads.put({ ...(sound ? withSound(item, sound) : item), ...edited }), done]);
    if (edited) unwritten.delete(id);
  } catch {
    edited ??= edit(asSent(found));
    unwritten.set(id, { ...unwritten.get(id), ...edited });
  }
  return Boolean(edited);
}
