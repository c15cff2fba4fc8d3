import { loadItem, loadJson, saveItem } from './storage';
import { forgetCopies } from './user-data';

// Who uses the page, and what happens when that is somebody else. A user leaves when they sign out, delete the account or
// another one signs in. When the service has ended the session they usually come back: what is here of them stays.

/** Whose data is on the device while nobody is signed in. */
const OWNER = 'kx_cache_owner';

const DELETED = 'kx_deleted_user';
/** Who has deleted their account on this device, and hasn't taken it back. What would still wait here for them goes at each start. */
export const deletedUser = () => loadItem(DELETED);

/** From now on, what they record must outlast their next sign-out. */
function noteReturn(user: string | undefined): void {
  if (user === deletedUser()) saveItem(DELETED, null);
}

type Handler = (deleted?: string) => void;

const handlers: Handler[] = [];

/**
 * Runs `handler` when what the page holds of its user must go. What is stored goes afterwards, by itself. `deleted` is the user
 * when they have deleted their account: nothing of them may stay on the device.
 */
export function whenUserLeaves(handler: Handler): void {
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

/** Ends all that the page has of its user. */
export function userLeaves(deleted?: string): void {
  shown = undefined;
  if (deleted) saveItem(DELETED, deleted);
  saveItem(OWNER, null);
  isEnding = true;
  setTimeout(() => (isEnding = false));
  stay.abort();
  stay = new AbortController();
  for (const handler of [...handlers, forgetCopies]) {
    try {
      handler(deleted);
    } catch (error) {
      // One cache that can't be cleared must not keep the others.
      reportError(error);
    }
  }
}

interface StoredUser {
  id?: string;
}

/** Another page has signed this page's user out, or somebody else in: what is on screen is no longer theirs to use. */
export function watchOtherPages(restart: () => void): void {
  shown = dataOwner();
  noteReturn(shown);
  const compare = (before: string | undefined, now: string | undefined) => {
    if (before === now) return;
    // An ended session keeps its data for the same user.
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

/** The service has ended their session. */
export function keepDataFor(user: string | undefined): void {
  if (user) saveItem(OWNER, user);
}

/** Somebody has signed in, or is known by now. Another user than the one whose data is here must not see it. */
export function noteUser(next: string | undefined): void {
  if (!next) return;
  noteReturn(next);
  const owner = dataOwner();
  saveItem(OWNER, null);
  if (owner && owner !== next) userLeaves();
  shown = next;
}
