import type { DBSchema } from 'idb';
import { databaseOf } from './database';
import { loadItem, saveItem, storedKeys } from './storage';
import { within } from './within';

// Browsers write `localStorage` to the disk up to a minute late, and lose it when the phone kills the app before that.
// IndexedDB writes at once, so it has a copy of the entries that exist nowhere else.

interface Schema extends DBSchema {
  texts: { key: string; value: string };
}

const open = databaseOf<Schema>('kx_own', (db) => void db.createObjectStore('texts'));

/** Number of copies made, stored in both places. A lower number in `localStorage` means that it has lost the last writes. */
const COPIES = 'kx_own_copies';

/** Beginnings of the copied keys: entries of `own`, and those that name their user themselves. */
const COPIED = ['of ', 'kx_profile_x_', 'od_talk_unsaved', 'kx_native_'];
const isCopied = (key: string) => COPIED.some((beginning) => key.startsWith(beginning));

/** Keys that still have to be copied. */
const changed = new Set<string>();

async function bringBack(): Promise<void> {
  const { store } = (await open()).transaction('texts');
  const [keys, texts] = await Promise.all([store.getAllKeys(), store.getAll()]);
  const copied = new Map(keys.map((key, place) => [key, texts[place]!]));
  const newer = Number(copied.get(COPIES)) > Number(loadItem(COPIES)) ? copied : undefined;
  for (const key of new Set([...storedKeys().filter(isCopied), ...copied.keys()])) {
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

/** Settles when lost entries have been restored, or after two seconds on a slow disk. Until then, entries may be out of date. */
export const ownIsBack = (): Promise<void> => within(SLOW_MS, whenBack()).catch(() => undefined);

async function copyChanged(): Promise<void> {
  await whenBack();
  while (changed.size > 0) {
    const { store, done } = (await open()).transaction('texts', 'readwrite');
    const keys = [...changed];
    changed.clear();
    // `localStorage` counts first: if the page ends before the copy is written, the next start must not restore the old copy.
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

/** Copies the entries with these keys, or their removal, to the database. */
export function copySoon(...keys: string[]): void {
  for (const key of keys) changed.add(key);
  copying ??= copyChanged().catch(() => undefined).finally(() => (copying = undefined));
}
