import type { DBSchema } from 'idb';
import { databaseOf } from './database';
import { dropEarlierCopy, earlierCopy, moveToOwners } from './earlier-words';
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

/** Beside the users' entries, what says itself whose it is: profiles, talks, and the notes on the shell's recordings. */
const COPIED = ['of ', 'kx_profile_x_', 'od_talk_unsaved', 'kx_native_recordings'];
const isCopied = (key: string) => COPIED.some((beginning) => key.startsWith(beginning));

/** What the database doesn't have yet. */
const changed = new Set<string>();

async function bringBack(): Promise<void> {
  moveToOwners();
  const { store } = (await open()).transaction('texts');
  const [keys, texts] = await Promise.all([store.getAllKeys(), store.getAll()]);
  const copied = new Map(keys.map((key, place) => [key, texts[place]!]));
  const isFirst = !copied.has(COPIES);
  if (isFirst) changed.add(COPIES);
  else dropEarlierCopy();
  const newer = isFirst ? await earlierCopy() : Number(copied.get(COPIES)) > Number(loadItem(COPIES)) ? copied : undefined;
  for (const key of new Set([...storedKeys().filter(isCopied), ...copied.keys(), ...(newer?.keys() ?? [])])) {
    if (newer && !changed.has(key)) saveItem(key, newer.get(key) ?? null);
    if (loadItem(key) !== (copied.get(key) ?? null)) changed.add(key);
  }
  copySoon();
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

/** Copies what is stored under these names, or that nothing is. */
export function copySoon(...keys: string[]): void {
  for (const key of keys) changed.add(key);
  copying ??= copyChanged().catch(() => undefined).finally(() => (copying = undefined));
}
