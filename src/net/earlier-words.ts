import { openDB, type DBSchema } from 'idb';
import { loadItem, saveItem, storedKeys } from './storage';
import { dataOwner } from './user-change';

// Migration from earlier versions, which stored unsent texts under names without a user id, and one copy of all of them.

const PLAIN = ['kx_mem_typed_v1', 'kx_unsaved_words', 'kx_vocab_changes', 'kx_unanswered '];
const isPlain = (key: string) => PLAIN.some((name) => key.startsWith(name));

/** Profiles have the user id in their name already. */
const PROFILE = 'kx_profile_x_';

function placeNow(key: string, owner: string | undefined): string {
  if (owner && isPlain(key)) return `of ${owner}: ${key}`;
  const [, profile] = key.split(`: ${PROFILE}`);
  return profile ? PROFILE + profile : key;
}

/** Merges both entries: another window may still run the earlier version and write to the old name. */
function both(kept: string | null, earlier: string): string {
  if (kept === null) return earlier;
  const [now, before] = [kept, earlier].map((text) => JSON.parse(text) as object);
  return JSON.stringify(Array.isArray(now) ? [...(before as unknown[]), ...now] : { ...before, ...now });
}

export function moveToOwners(): void {
  const owner = dataOwner();
  for (const key of storedKeys()) {
    const place = placeNow(key, owner);
    if (place === key) continue;
    const text = loadItem(key)!;
    const words = both(loadItem(place), text);
    // The old entry is removed first: storage may have no room for both. The longer new name may not fit either.
    saveItem(key, null);
    if (!saveItem(place, words)) saveItem(key, text);
  }
}

interface Copy {
  /** Counts the copies. */
  at: number;
  owner: string;
  words: { [key: string]: string };
  /** Missing in copies that left out the talks. */
  hasTalks?: true;
}

interface Schema extends DBSchema {
  copies: { key: string; value: Copy };
}

const DATABASE = 'kx_words';
/** Number of the last copy that `localStorage` knows of. */
const KNOWN = 'kx_words_at';

/** The last copy of an earlier version, if it is newer than `localStorage`. */
export async function earlierCopy(): Promise<Map<string, string> | undefined> {
  const database = await openDB<Schema>(DATABASE, 1, { upgrade: (db) => void db.createObjectStore('copies') });
  const latest = await database.get('copies', 'latest');
  database.close();
  if (!latest || latest.at <= Number(loadItem(KNOWN))) return undefined;
  const { owner, words, hasTalks } = latest;
  const copy = new Map(Object.entries(words).map(([key, text]) => [placeNow(key, owner), text]));
  const talks = loadItem('od_talk_unsaved');
  if (!hasTalks && talks) copy.set('od_talk_unsaved', talks);
  return copy;
}

export function dropEarlierCopy(): void {
  indexedDB.deleteDatabase(DATABASE);
  saveItem(KNOWN, null);
}
