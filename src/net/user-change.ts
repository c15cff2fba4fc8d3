import { asText } from './list-of';
import { loadItem, loadJson, saveItem } from './storage';
import { forgetCopies } from './user-data';

// Tracks the current user. A user leaves by signing out, by deleting the account, or when another one signs in; their data
// goes from the page then. After a session that the service has ended, the data stays, because users usually come back.

/** Owner of the data on the device while nobody is signed in. */
const OWNER = 'kx_cache_owner';

const DELETED = 'kx_deleted_user';
/** The user who has deleted their account on this device. Their remaining data is removed at each start. */
export const deletedUser = () => loadItem(DELETED);

/** A user who signs in again has taken the deletion back. */
function noteReturn(user: string | undefined): void {
  if (user === deletedUser()) saveItem(DELETED, null);
}

type Handler = (deleted?: string) => void;

const handlers: Handler[] = [];

/**
 * Runs `handler` when the user leaves: it clears the module's data in memory. Stored caches are removed afterwards.
 * `deleted` is the user's id if they have deleted their account: then data on the device has to go as well.
 */
export function whenUserLeaves(handler: Handler): void {
  handlers.push(handler);
}

let stay = new AbortController();

/** Aborts when the user leaves. Work that goes on after that would be done for the next user. */
export const userSignal = (): AbortSignal => stay.signal;

/** Rejects if the user leaves before the answer comes. */
export function whileUserStays<Answer>(answer: Promise<Answer>): Promise<Answer> {
  const signal = userSignal();
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason as Error);
    signal.addEventListener('abort', giveUp);
    void answer.then(resolve, reject).finally(() => signal.removeEventListener('abort', giveUp));
  });
}

let isEnding = false;

/** True while the work of a user who has just left is being aborted. Its messages and writes must be dropped. */
export const userIsLeaving = (): boolean => isEnding;

/** The user whose data this page shows. */
let shown: string | undefined;

/** Aborts the user's requests and clears their data from the page. */
export function userLeaves(deleted?: string): void {
  shown = undefined;
  if (deleted) saveItem(DELETED, deleted);
  saveItem(OWNER, null);
  saveItem(FIRST, '');
  isEnding = true;
  setTimeout(() => (isEnding = false));
  stay.abort();
  stay = new AbortController();
  for (const handler of [...handlers, forgetCopies]) {
    try {
      handler(deleted);
    } catch (error) {
      // A handler that fails must not keep the others from running.
      reportError(error);
    }
  }
}

/** Earlier versions have stored the id as the service had sent it: perhaps as a number. */
interface StoredUser {
  id?: string | number;
}

const FIRST = 'kx_first_user';

/**
 * The user was signed in when this page first started on the device, and hasn't left since. The version before it noted no owners:
 * what has no note is theirs. After a loss of storage nobody is signed in at the first start, so that the page has to ask.
 */
export const isFirstUser = (): boolean => loadItem(FIRST) === dataOwner();

/** Calls `restart` when another tab has signed this page's user out, or another one in. */
export function watchOtherPages(restart: () => void): void {
  shown = dataOwner();
  if (loadItem(FIRST) === null) saveItem(FIRST, shown ?? '');
  noteReturn(shown);
  const compare = (before: string, now: string) => {
    if (before === now) return;
    // After an ended session, the data stays for the same user.
    if (shown && shown !== dataOwner()) userLeaves();
    restart();
  };
  const idOf = (stored: string | null) => asText((JSON.parse(stored ?? '{}') as StoredUser).id);
  addEventListener('storage', ({ key, oldValue, newValue }) => key === 'kestro_user' && compare(idOf(oldValue), idOf(newValue)));
  // A page in the back/forward cache gets no storage events: compare when it is shown again.
  let left: string | null;
  addEventListener('pagehide', () => (left = loadItem('kestro_user')));
  addEventListener('pageshow', ({ persisted }) => persisted && compare(idOf(left), idOf(loadItem('kestro_user'))));
}

/** The signed-in user, or the last one after an ended session. */
export function dataOwner(): string | undefined {
  return asText(loadJson<StoredUser>('kestro_user')?.id) || loadItem(OWNER) || undefined;
}

/** Call it when the service has ended the session. */
export function keepDataFor(user: string | undefined): void {
  if (user) saveItem(OWNER, user);
}

/** Call it when the user is known. If it is another one than before, the previous user's data is cleared. */
export function noteUser(next: string | undefined): void {
  if (!next) return;
  noteReturn(next);
  const owner = dataOwner();
  saveItem(OWNER, null);
  if (owner && owner !== next) userLeaves();
  shown = next;
}
