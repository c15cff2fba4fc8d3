import { loadItem, loadJson, saveItem, storedKeys } from './storage';

// Cached copies of a user's data go when that user signs out, deletes the account or another one signs in. They
// stay when the service ended the session: the same user usually comes back. What only this device has waits for its
// user, whoever signs in meanwhile.

/** Whose caches are on the device while nobody is signed in. */
const OWNER = 'kx_cache_owner';

/**
 * What is stored of a user, all of it here: who leaves may never have opened what it belongs to, and that part of the
 * page may not even have come. Audio that the service has not accepted stays.
 */
const THEIRS = /^(kx_(list_cache|active_cache|last_active|mem_cache|draft_ages|recent_searches|refl_)|kx7.memCache|od_(text_history|ag_cache))/;
/** The sound that a user has kept on the device. */
export const KEPT_AUDIO = 'kx_audio_db';

/** What a user has written, or told the service to do, and the service doesn't have yet. */
const WORDS = /^kx_(mem_typed|unsaved_words|unanswered|vocab_changes|profile_x)/;
/** What stands before its names while it waits for a user who is signed out. */
const waitingFor = (user: string) => `of ${user}: `;

/** Whether something of the kind is stored under `key`, whoever it belongs to. */
export const isWords = (key: string): boolean => WORDS.test(key.replace(/^of \S+: /, ''));

export interface Words {
  [key: string]: string;
}

export const storedWords = (): Words => Object.fromEntries(storedKeys().filter(isWords).map((key) => [key, loadItem(key) ?? '']));

/** As the page has found them. */
export const wordsAtStart = storedWords();

const handlers: (() => void)[] = [];

/** Runs `handler` when what the page holds of its user must go. What is stored goes afterwards, by itself. */
export function whenUserLeaves(handler: () => void): void {
  handlers.push(handler);
}

let stay = new AbortController();

/** Aborts when the user leaves. Whoever goes on with what was meant for them would do it for the next one. */
export const userSignal = (): AbortSignal => stay.signal;

/** Rejects when the user leaves first. */
export function whileUserStays<Answer>(answer: Promise<Answer>): Promise<Answer> {
  const signal = userSignal();
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason as Error);
    signal.addEventListener('abort', giveUp);
    void answer.then(resolve, reject).finally(() => signal.removeEventListener('abort', giveUp));
  });
}

let isEnding = false;

/** True while all that a user who has just left had under way breaks off. What it says or keeps then would reach the next one. */
export const userIsLeaving = (): boolean => isEnding;

/** Whose data this page shows. */
let shown: string | undefined;

export function userLeaves(): void {
  shown = undefined;
  saveItem(OWNER, null);
  isEnding = true;
  setTimeout(() => (isEnding = false));
  stay.abort();
  stay = new AbortController();
  for (const handler of [...handlers, forgetStored]) {
    try {
      handler();
    } catch (error) {
      // One cache that can't be cleared must not keep the others.
      reportError(error);
    }
  }
}

/** To be called once they have left. Without a user, nobody will come back for it. */
export function putWordsAside(user?: string): void {
  moveWords('', user && waitingFor(user));
}

function moveWords(from: string, to?: string): void {
  for (const place of storedKeys()) {
    const key = place.slice(from.length);
    if (!place.startsWith(from) || !WORDS.test(key)) continue;
    const words = loadItem(place);
    saveItem(place, null);
    if (to !== undefined) saveItem(to + key, words);
  }
}

function forgetStored(): void {
  for (const key of storedKeys()) if (THEIRS.test(key)) saveItem(key, null);
  indexedDB.deleteDatabase(KEPT_AUDIO);
}

interface StoredUser {
  id?: string;
}

/** Another page has signed this page's user out, or somebody else in: what is on screen is no longer theirs to use. */
export function watchOtherPages(restart: () => void): void {
  shown = dataOwner();
  const compare = (before: string | undefined, now: string | undefined) => {
    if (before === now) return;
    // An ended session keeps its data for the same user. To what they have written, the other page has seen.
    if (shown && shown !== dataOwner()) userLeaves();
    restart();
  };
  const idOf = (stored: string | null) => (JSON.parse(stored ?? '{}') as StoredUser).id;
  addEventListener('storage', ({ key, oldValue, newValue }) => key === 'kestro_user' && compare(idOf(oldValue), idOf(newValue)));
  // A browser keeps the page that somebody leaves, hears nothing for it, and shows it as it was to whoever goes back.
  let left: string | null;
  addEventListener('pagehide', () => (left = loadItem('kestro_user')));
  addEventListener('pageshow', ({ persisted }) => persisted && compare(idOf(left), idOf(loadItem('kestro_user'))));
}

/** Whose data is on the device: the signed-in user, or the last one while a session has ended. */
export function dataOwner(): string | undefined {
  return loadJson<StoredUser>('kestro_user')?.id ?? loadItem(OWNER) ?? undefined;
}

export function keepCachesFor(userId: string | undefined): void {
  if (userId) saveItem(OWNER, userId);
}

/** Another user than the one whose caches are here: they must not see them. */
export function noteUser(next: string | undefined): void {
  if (!next) return;
  const owner = dataOwner();
  saveItem(OWNER, null);
  if (owner && owner !== next) {
    userLeaves();
    putWordsAside(owner);
  }
  if (owner !== next) moveWords(waitingFor(next), '');
  shown = next;
}
