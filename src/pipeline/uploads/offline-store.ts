import type { DBSchema } from 'idb';
import { onReturn } from '../../core/moments/on-return';
import { holdUnsent, loadJson, saveItem, saveJson, within } from '../../net';
import { databaseOf, DISK_MS } from '../../net/database';
import { asBlob, putBlob, type StoredBlob } from '../../net/stored-blob';
import type { RecordersCopy } from './kept';
import type { NativeUploadPayload, WebUploadPayload } from '../types';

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

type Recorded = { type: 'web'; payload: WebUploadPayload } | { type: 'native'; payload: NativeUploadPayload };

export type OfflineUpload = StoredUpload & Recorded;

/** What sending one takes, whether it is stored or not. */
export type ToSend = Pick<StoredUpload, 'id' | 'userId'> & Recorded;

export type NewUpload = Omit<OfflineUpload, 'id'>;

interface Schema extends DBSchema {
  uploads: { key: number; value: OfflineUpload; indexes: { by_next_retry_at: number } };
}

/** A long recording takes its time to be written. */
const WRITE_MS = 30_000;
/** A full disk may have room again at any moment. */
const AGAIN_MS = 5000;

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
  again?: ReturnType<typeof setTimeout>;
  copy?: RecordersCopy;
  /** Runs once the recording is on the disk, with the service, or deleted. */
  release: () => void;
}

const held = new Map<number, Held>();

function letGo(id: number): void {
  held.get(id)?.release();
  held.delete(id);
}

/** Rises from one to the next, also over earlier versions' small numbers, and differs between open pages. */
export const newId = () => Date.now() * 1000 + Math.floor(Math.random() * 1000);

/** True once it is on the disk. Until then this page holds it; `whenSafe` runs when it no longer has to. */
export function addUpload(id: number, item: NewUpload, copy?: RecordersCopy, whenSafe: () => void = () => undefined): Promise<boolean> {
  const allowReload = holdUnsent('unsaved recording');
  const release = () => {
    allowReload();
    copy?.drop();
    whenSafe();
  };
  held.set(id, { item: { ...item, id } as OfflineUpload, writing: null, copy, release });
  return store(id);
}

async function store(id: number): Promise<boolean> {
  const one = held.get(id);
  if (!one) return true;
  const begun = performance.now();
  one.writing ??= write(one.item).finally(() => (one.writing = null));
  return within(WRITE_MS, one.writing).then(() => true, () => {
    one.isRefused = true;
    clearTimeout(one.again);
    // Hours of sound that the disk takes in part each time must not keep it busy all the time.
    one.again = setTimeout(store, Math.max(AGAIN_MS, 4 * (performance.now() - begun)), id);
    return false;
  });
}

async function put(item: OfflineUpload): Promise<void> {
  const { store: uploads, done } = await change();
  await Promise.all([uploads.put(item), done]);
  relist(item.id, [withSound(item)]);
}

async function write(item: OfflineUpload): Promise<void> {
  if (item.type === 'web' && item.payload.blob) await putBlob(item.payload.blob, (blob) => put(withSound(item, blob)));
  else await put(item);
  letGo(item.id);
}

/** The sound may be stored as its bytes; only this module ever sees it so. */
const withSound = (item: OfflineUpload, sound?: StoredBlob) => ({ ...item, payload: { ...item.payload, blob: sound } }) as OfflineUpload;

/**
 * What has changed since an item was stored stands beside it: written anew, it would take minutes of sound along, for
 * which a full disk has no room, and which Safari loses.
 */
const changesOf = (id: number) => `kx_upload_${id}`;

function asSent(stored: OfflineUpload): OfflineUpload {
  const item = { ...stored, ...loadJson<Partial<StoredUpload>>(changesOf(stored.id)) } as OfflineUpload;
  return item.type === 'web' && item.payload.blob ? withSound(item, asBlob(item.payload.blob)) : item;
}

/** Tries at once to store what only this page holds. */
export const storeHeld = () => heldIds().forEach((id) => void store(id));
// Whoever has cleared up comes back from elsewhere, and a hidden page's timers sleep.
onReturn(storeHeld);

export const heldIds = () => [...held.keys()];

/** How much of its sound the disk has; nothing for all of it. */
export function savedSec(id: number): number | undefined {
  const one = held.get(id);
  return one?.copy ? one.copy.savedSec() : one?.isRefused && 0;
}

/** What the disk holds, without the sound. To read hundreds takes long, and while they are sent each of them changes it. */
let listed: Promise<OfflineUpload[]> = Promise.resolve([]);
let isOld = true;

/** Another open page may have changed it. */
export const listAnew = () => void (isOld = true);
document.addEventListener('visibilitychange', listAnew);

function relist(id: number, instead: OfflineUpload[] = []): void {
  listed = listed.then((items) => [...items.filter((one) => one.id !== id), ...instead]);
}

/** A disk that doesn't answer leaves what was known, and is asked again. */
function readList(): Promise<OfflineUpload[]> {
  const known = listed;
  isOld = false;
  return open().then((db) => within(DISK_MS, db.getAll('uploads'))).then((items) => items.map((item) => withSound(item)), () => {
    isOld = true;
    return known;
  });
}

/** All of them, oldest first, without their sound. */
export async function allUploads(): Promise<OfflineUpload[]> {
  if (isOld) listed = readList();
  const stored = (await listed).map(asSent);
  const unsaved = [...held.values()].map(({ item }) => item).filter(({ id }) => !stored.some((one) => one.id === id));
  return [...stored, ...unsaved];
}

/** Rejects while the disk doesn't tell: what isn't known here may wait there all the same. */
export async function knownUploads(): Promise<OfflineUpload[]> {
  const uploads = await allUploads();
  if (isOld) throw new Error('the disk does not tell what waits');
  return uploads;
}

/** As it stands now, with its sound; nothing when it is gone or can't be read. */
export async function findUpload(id: number): Promise<OfflineUpload | undefined> {
  return held.get(id)?.item ?? open().then((db) => within(DISK_MS, db.get('uploads', id))).then((item) => item && asSent(item)).catch(() => undefined);
}

export async function removeUpload(id: number): Promise<void> {
  letGo(id);
  const { store: uploads, done } = await change();
  await Promise.all([uploads.delete(id), done]);
  relist(id);
  saveItem(changesOf(id), null);
}

/** False when it is gone or `edit` wants no change. */
export async function editUpload(id: number, edit: (item: OfflineUpload) => Partial<StoredUpload> | null): Promise<boolean> {
  const item = await findUpload(id);
  const edited = item ? edit(item) : null;
  if (!edited) return false;
  // One that is being stored just now may go there as it was.
  if (held.has(id)) Object.assign(item!, edited);
  saveJson(changesOf(id), { ...loadJson<Partial<StoredUpload>>(changesOf(id)), ...edited });
  return true;
}
