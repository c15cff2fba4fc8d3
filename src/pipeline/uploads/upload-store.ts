import type { DBSchema } from 'idb';
import { onReturn } from '../../core/moments/on-return';
import { asText, holdUnsent, loadJson, saveItem, saveJson, within } from '../../net';
import { databaseOf, DISK_MS } from '../../net/database';
import { asBlob, putBlob, type StoredBlob } from '../../net/stored-blob';
import type { RecordersCopy } from './kept';
import type { NativeUploadPayload, WebUploadPayload } from '../types';

// Stores recordings that wait for their upload, with their sound. Names and data keep the format of earlier versions, whose
// items are uploaded too. When a write fails, this page holds the item in memory, lists and uploads it like the others, and
// repeats the write.

export interface StoredUpload {
  /** Grows in the order of storing. */
  id: number;
  retries: number;
  maxRetries?: number;
  nextRetryAt: number;
  createdAt: number;
  /** The owner; absent for a guest and in items of older versions. */
  userId?: string;
  lastError?: string;
  /** Not uploaded automatically any more. */
  failed?: boolean;
  /** The service's refusal is final. */
  terminal?: boolean;
  lastAttemptAt?: number;
}

type Recorded = { type: 'web'; payload: WebUploadPayload } | { type: 'native'; payload: NativeUploadPayload };

export type QueuedUpload = StoredUpload & Recorded;

/** The data that an upload needs, of a stored item or a new one. */
export type ToSend = Pick<StoredUpload, 'id' | 'userId'> & Recorded;

export type NewUpload = Omit<QueuedUpload, 'id'>;

interface Schema extends DBSchema {
  uploads: { key: number; value: QueuedUpload; indexes: { by_next_retry_at: number } };
}

/** Writing a long recording takes time. */
const WRITE_MS = 30_000;
const MIN_RETRY_MS = 5000;

const open = databaseOf<Schema>('kx_offline_queue_v1', (db) => {
  db.createObjectStore('uploads', { keyPath: 'id', autoIncrement: true }).createIndex('by_next_retry_at', 'nextRetryAt');
});

/** `done` of this transaction means that the change has reached the disk. */
async function change() {
  return (await open()).transaction('uploads', 'readwrite', { durability: 'strict' });
}

interface Held {
  item: QueuedUpload;
  writing: Promise<void> | null;
  /** The last write has failed or timed out. */
  isRefused?: true;
  retryTimer?: ReturnType<typeof setTimeout>;
  copy?: RecordersCopy;
  /** Called once the recording is stored, uploaded or deleted. */
  release: () => void;
}

const held = new Map<number, Held>();

function stopHolding(id: number): void {
  const one = held.get(id);
  held.delete(id);
  one?.release();
}

let lastId = 0;

/**
 * Larger than all earlier ids of this page, even after the clock was set back, and than the small numbers of earlier versions;
 * different in each open page.
 */
export const newId = () => (lastId = Math.max(lastId + 1, Date.now() * 1000 + Math.floor(Math.random() * 1000)));

/** True when the item is stored; false when the page has to hold it. `whenSafe` is called once the page can be closed. */
export function addUpload(id: number, item: NewUpload, copy?: RecordersCopy, whenSafe: () => void = () => undefined): Promise<boolean> {
  const allowReload = holdUnsent('unsaved recording');
  const release = () => {
    copy?.drop();
    whenSafe();
    allowReload();
  };
  held.set(id, { item: { ...item, id } as QueuedUpload, writing: null, copy, release });
  return store(id);
}

async function store(id: number): Promise<boolean> {
  const one = held.get(id);
  if (!one) return true;
  const begun = performance.now();
  one.writing ??= write(one.item).finally(() => (one.writing = null));
  return within(WRITE_MS, one.writing).then(() => true, () => {
    one.isRefused = true;
    clearTimeout(one.retryTimer);
    // A failing write of hours of sound may take long: longer pauses keep the disk usable.
    one.retryTimer = setTimeout(store, Math.max(MIN_RETRY_MS, 4 * (performance.now() - begun)), id);
    return false;
  });
}

async function put(item: QueuedUpload): Promise<void> {
  const { store: uploads, done } = await change();
  await Promise.all([uploads.put(item), done]);
  replaceListed(item.id, [withSound(item)]);
}

async function write(item: QueuedUpload): Promise<void> {
  // `putBlob` may take long to copy the sound: an item deleted during that time must not be stored.
  const putHeld = async (blob: StoredBlob) => void (held.has(item.id) && (await put(withSound(item, blob))));
  if (item.type === 'web' && item.payload.blob) await putBlob(item.payload.blob, putHeld);
  else await put(item);
  stopHolding(item.id);
}

/** The sound may be stored as plain bytes; callers always get a blob. */
const withSound = (item: QueuedUpload, sound?: StoredBlob) =>
  ({ ...item, payload: { ...item.payload, blob: sound } }) as QueuedUpload;

/**
 * The `localStorage` key for an item's changes. The stored item itself stays unchanged: writing it again would write all of
 * its sound, for which a full disk has no room, and which Safari loses.
 */
const changesOf = (id: number) => `kx_upload_${id}`;

function withChanges(stored: QueuedUpload): QueuedUpload {
  const item = { ...stored, ...loadJson<Partial<StoredUpload>>(changesOf(stored.id)) } as QueuedUpload;
  // Earlier versions have stored it as the shell sent it: perhaps as a number.
  if (item.type === 'native') item.payload.id = asText(item.payload.id);
  return item.type === 'web' && item.payload.blob ? withSound(item, asBlob(item.payload.blob)) : item;
}

/** Retries the writes of all held items now. */
export const storeHeld = () => heldIds().forEach((id) => void store(id));
// The user may have freed space in another app, while the timers of the hidden page were suspended.
onReturn(storeHeld);

export const heldIds = () => [...held.keys()];

/** The length of the sound that the disk has; undefined for all of it. */
export function savedSec(id: number): number | undefined {
  const one = held.get(id);
  return one?.copy ? one.copy.savedSec() : one?.isRefused && 0;
}

/** The stored items without their sound. Cached, for reading hundreds takes long, and each upload changes the list. */
let listed: Promise<QueuedUpload[]> = Promise.resolve([]);
let isOutdated = true;

/** Reads the disk again with the next list: another open page may have changed it. */
export const listAnew = () => void (isOutdated = true);
document.addEventListener('visibilitychange', listAnew);

function replaceListed(id: number, items: QueuedUpload[] = []): void {
  listed = listed.then((known) => [...known.filter((one) => one.id !== id), ...items]);
}

/** Falls back to the last known list, and reads again next time, when the disk doesn't answer. */
function readList(): Promise<QueuedUpload[]> {
  const known = listed;
  isOutdated = false;
  const reading = open().then((db) => within(DISK_MS, db.getAll('uploads')));
  return reading.then((items) => items.map((item) => withSound(item)), () => {
    isOutdated = true;
    return known;
  });
}

/** All items, stored and held, oldest first, without their sound. */
export async function allUploads(): Promise<QueuedUpload[]> {
  if (isOutdated) listed = readList();
  const stored = (await listed).map(withChanges);
  const unsaved = [...held.values()].map(({ item }) => item).filter(({ id }) => !stored.some((one) => one.id === id));
  return [...stored, ...unsaved];
}

/** Rejects while the disk doesn't answer: the list could lack stored items. */
export async function knownUploads(): Promise<QueuedUpload[]> {
  const uploads = await allUploads();
  if (isOutdated) throw new Error('the disk does not tell what waits');
  return uploads;
}

/** The present item with its sound; undefined when it is gone or unreadable. */
export async function findUpload(id: number): Promise<QueuedUpload | undefined> {
  const heldItem = held.get(id)?.item;
  if (heldItem) return heldItem;
  const reading = open().then((db) => within(DISK_MS, db.get('uploads', id)));
  return reading.then((item) => item && withChanges(item)).catch(() => undefined);
}

export async function removeUpload(id: number): Promise<void> {
  stopHolding(id);
  const { store: uploads, done } = await change();
  await Promise.all([uploads.delete(id), done]);
  replaceListed(id);
  saveItem(changesOf(id), null);
}

export async function editUpload(id: number, edit: (item: QueuedUpload) => Partial<StoredUpload>): Promise<void> {
  const item = await findUpload(id);
  if (!item) return;
  const edited = edit(item);
  // A write that has already begun stores the item without the change, hence both.
  if (held.has(id)) Object.assign(item, edited);
  saveJson(changesOf(id), { ...loadJson<Partial<StoredUpload>>(changesOf(id)), ...edited });
}
