import { openDB, type DBSchema } from 'idb';
import { loadItem, saveItem, storedKeys } from './storage';
import { dataOwner } from './user-change';

// Earlier versions stored what a user has written under plain names while that one was signed in, and one copy of all that.

const PLAIN = ['kx_mem_typed_v1', 'kx_unsaved_words', 'kx_vocab_changes', 'kx_unanswered '];
const isPlain = (key: string) => PLAIN.some((name) => key.startsWith(name));

/** Its user is in the name anyway, and yet it was put aside with the rest. */
const PROFILE = 'kx_profile_x_';

function placeNow(key: string, owner: string | undefined): string {
  if (owner && isPlain(key)) return `of ${owner}: ${key}`;
  const [, profile] = key.split(`: ${PROFILE}`);
  return profile ? PROFILE + profile : key;
}

/** Another window may still run the earlier version: what is written in both stays. */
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
    // First: there may be no room for it twice. Its new name is longer, for which there may be none either.
    saveItem(key, null);
    if (!saveItem(place, words)) saveItem(key, text);
  }
}

interface Copy {
  /** Higher with each copy. */
  at: number;
  owner: string;
  words: { [key: string]: string };
  /** Missing where what was said in talks was left out. */
  hasTalks?: true;
}

interface Schema extends DBSchema {
  copies: { key: string; value: Copy };
}

const DATABASE = 'kx_words';
/** Which copy `localStorage` knows of. */
const KNOWN = 'kx_words_at';

/** The last copy of an earlier version, where it is newer than what is stored. */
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

/** It has been taken over. */
export function dropEarlierCopy(): void {
  indexedDB.deleteDatabase(DATABASE);
  saveItem(KNOWN, null);
}
