import { loadItem, saveItem, storedKeys } from './storage';

// What is stored of a user, all of it named here: who leaves may never have opened what it belongs to, and that part of
// the page may not even have come. Copies of what the service has go with their user. What only this device has waits for
// them, whoever signs in meanwhile. Audio that the service has not accepted stays.

const COPIES = /^(kx_(list_cache|active_cache|last_active|mem_cache|draft_ages|sent_drafts|recent_searches|refl_)|kx7.memCache|od_(text_history|ag_cache))/;
/** The sound that a user has kept on the device. */
export const KEPT_AUDIO = 'kx_audio_db';

export function forgetCopies(): void {
  for (const key of storedKeys()) if (COPIES.test(key)) saveItem(key, null);
  indexedDB.deleteDatabase(KEPT_AUDIO);
}

/** What a user has written, or told the service to do, and the service doesn't have yet. */
const WORDS = /^kx_(mem_typed|unsaved_words|unanswered|vocab_changes|profile_x)/;
/** What stands before its names while it waits for a user who is signed out. */
const waitingFor = (user: string) => `of ${user}: `;

/** Whose the shell's latest recordings are, and the keys that keep them from arriving twice. */
const RECORDINGS = 'kx_native_recordings';
/** What the disk has refused of recordings, each of which knows whose it is: their user hears of it at the next start. */
export const UNSAVED_SOUND = 'kx_unsaved_sound';
/** What was said in talks, each of which knows whose it is. */
export const TALKS = 'od_talk_unsaved';

const isNowhereElse = (key: string): boolean => key === RECORDINGS || key === TALKS || WORDS.test(key.replace(/^of \S+: /, ''));

export interface Words {
  [key: string]: string;
}

/** What is nowhere else, whoever it belongs to. */
export const storedWords = (): Words => Object.fromEntries(storedKeys().filter(isNowhereElse).map((key) => [key, loadItem(key) ?? '']));

/** As the page has found them. */
export const wordsAtStart = storedWords();

/** Without a user, nobody will come back for them. */
export const putWordsAside = (user?: string): void => moveWords('', user && waitingFor(user));

export const giveWordsBack = (user: string): void => moveWords(waitingFor(user), '');

function moveWords(from: string, to?: string): void {
  for (const place of storedKeys()) {
    const key = place.slice(from.length);
    if (!place.startsWith(from) || !WORDS.test(key)) continue;
    const words = loadItem(place);
    saveItem(place, null);
    if (to !== undefined) saveItem(to + key, words);
  }
}
