import type { DBSchema } from 'idb';
import { databaseOf } from './database';
import { reloadWhenSafe } from './reload';
import { loadItem, saveItem } from './storage';
import { dataOwner, whenUserLeaves } from './user-change';
import { storedWords, TALKS, wordsAtStart, type Words } from './user-data';

// A browser writes what is in `localStorage` to the disk up to a minute later. Whoever writes something and looks at another app meanwhile
// would lose it when the phone needs the room: a database has it at once.

interface Copy {
  /** Higher with each copy; no time, for a clock may be set back. */
  at: number;
  /** Nobody else gets to see them. */
  owner: string;
  words: Words;
  /** Missing in copies of earlier versions, which leave out what was said in talks. */
  hasTalks?: true;
}

interface Schema extends DBSchema {
  copies: { key: string; value: Copy };
}

const open = databaseOf<Schema>('kx_words', (db) => void db.createObjectStore('copies'));
const LATEST = 'latest';

/** Which copy `localStorage` knows of. */
const KNOWN = 'kx_words_at';
const known = () => Number(loadItem(KNOWN));

async function copy(): Promise<void> {
  const owner = dataOwner();
  if (!owner) return;
  const latest = { at: known() + 1, owner, words: storedWords(), hasTalks: true } as const;
  // First: the page may be gone before the copy is there, and the next one mustn't take that for a lost disk.
  if (!saveItem(KNOWN, String(latest.at))) return;
  await (await open()).put('copies', latest, LATEST);
}

const SOON_MS = 5000;
let soon: ReturnType<typeof setTimeout> | undefined;

/** For words that come while nobody touches the page, and may come for hours. */
export function copyWordsSoon(): void {
  soon ??= setTimeout(() => {
    soon = undefined;
    copy().catch(() => undefined);
  }, SOON_MS);
}

/** What was written since the page began, laid into the copy of what was written before. */
function withNewer(copied: string | null, found: string | null, now: string | null): string | null {
  if (now === found) return copied;
  const [before, begun, newer] = [copied, found, now].map((text) => JSON.parse(text ?? '{}') as { [name: string]: unknown });
  if (Array.isArray(newer)) return now;
  const names = Object.keys({ ...begun, ...newer }).filter((name) => JSON.stringify(newer![name]) !== JSON.stringify(begun![name]));
  const both = JSON.stringify({ ...before, ...Object.fromEntries(names.map((name) => [name, newer![name]])) });
  return both === '{}' ? null : both;
}

/** Brings back what the disk didn't have yet when the app ended, and takes away what had been handed over by then. */
async function restore(found: Words): Promise<void> {
  const latest = await (await open()).get('copies', LATEST);
  if (!latest || latest.owner !== dataOwner() || latest.at <= known()) return;
  const { at, words, hasTalks } = latest;
  const copied = Object.keys({ ...storedWords(), ...words }).filter((key) => hasTalks || key !== TALKS);
  const changed = copied.filter((key) => loadItem(key) !== (words[key] ?? null));
  for (const key of changed) saveItem(key, withNewer(words[key] ?? null, found[key] ?? null, loadItem(key)));
  // Some of it may be on screen as it was; a talk never is. Without room to note that it is back, each page would begin anew.
  if (saveItem(KNOWN, String(at)) && changed.some((key) => key !== TALKS)) reloadWhenSafe();
}

let restoring: Promise<void> | undefined;

const bringBack = (found: Words) => (restoring = restore(found).catch(() => undefined));

/** For what goes to the service by itself: before, it may be older than what was written last, or have been sent already. */
export const wordsAreBack = (): Promise<void> => restoring ?? bringBack(wordsAtStart);

/** `found` is what was stored when the page began: its user may have written on since. */
export async function keepWords(found: Words): Promise<void> {
  await bringBack(found);
  document.addEventListener('visibilitychange', () => document.hidden && void copy().catch(() => undefined));
  whenUserLeaves(() => void open().then((database) => database.delete('copies', LATEST)).catch(() => undefined));
}
