import type { DBSchema } from 'idb';
import { databaseOf } from './database';
import { loadItem, saveItem, storedKeys } from './storage';
import { within } from './within';

// A browser writes `localStorage` to the disk up to a minute later. Whoever writes something and looks at another app meanwhile
// would lose it when the phone needs the room: a database has a copy at once.

interface Schema extends DBSchema {
  texts: { key: string; value: string };
}

const open = databaseOf<Schema>('kx_own', (db) => void db.createObjectStore('texts'));

/** How many copies were made stands in both places. Where `localStorage` knows of fewer, it has lost what was written last. */
const COPIES = 'kx_own_copies';

const isCopied = (key: string) => key.startsWith('of ');

/** What the database doesn't have yet. */
const changed = new Set<string>();

async function bringBack(): Promise<void> {
  const { store } = (await open()).transaction('texts');
  const [keys, texts] = await Promise.all([store.getAllKeys(), store.getAll()]);
  const copied = new Map(keys.map((key, place) => [key, texts[place]!]));
  const isLost = Number(copied.get(COPIES)) > Number(loadItem(COPIES));
  for (const key of new Set([...storedKeys().filter(isCopied), ...keys])) {
    const copy = copied.get(key) ?? null;
    if (changed.has(key) || loadItem(key) === copy) continue;
    if (isLost) saveItem(key, copy);
    else changed.add(key);
  }
}

let back: Promise<void> | undefined;

const whenBack = () =>
  (back ??= bringBack().catch((error) => {
    back = undefined;
    throw error;
  }));

const SLOW_MS = 2000;

/** Before, what is stored may be older than what was written last, or have been sent already. A disk that is slow keeps nobody waiting. */
export const ownIsBack = (): Promise<void> => within(SLOW_MS, whenBack()).catch(() => undefined);

async function copyChanged(): Promise<void> {
  await whenBack();
  while (changed.size > 0) {
    const { store, done } = (await open()).transaction('texts', 'readwrite');
    const keys = [...changed];
    changed.clear();
    // First: the page may end before the copy is there, and the next one mustn't take that for a loss.
    saveItem(COPIES, String(Number(loadItem(COPIES)) + 1));
    for (const key of [...keys, COPIES]) {
      const text = loadItem(key);
      void (text === null ? store.delete(key) : store.put(text, key)).catch(() => undefined);
    }
    await done.catch((error) => {
      for (const key of keys) changed.add(key);
      throw error;
    });
  }
}

let copying: Promise<void> | undefined;

/** Stores what is nowhere else, or removes it for null. False when the device has no room. */
export function saveWithCopy(key: string, text: string | null): boolean {
  if (!saveItem(key, text)) return false;
  changed.add(key);
  copying ??= copyChanged().catch(() => undefined).finally(() => (copying = undefined));
  return true;
}
