import { loadItem, loadJson, saveItem } from './storage';

// Cached copies of a user's data go when that user signs out, deletes the account or another one signs in. They
// stay when the service ended the session: the same user usually comes back.

/** Whose caches are on the device while nobody is signed in. */
const OWNER = 'kx_cache_owner';

const handlers: (() => void)[] = [];

/** Runs `handler` when the caches must go. Audio that the service has not accepted is no cache and stays. */
export function whenUserLeaves(handler: () => void): void {
  handlers.push(handler);
}

export function userLeaves(): void {
  saveItem(OWNER, null);
  for (const handler of handlers) {
    try {
      handler();
    } catch (error) {
      // One cache that can't be cleared must not keep the others.
      reportError(error);
    }
  }
}

interface StoredUser {
  id?: string;
}

/** Another tab has signed this page's user out, or somebody else in: what is on screen is no longer theirs to use. */
export function watchOtherTabs(restart: () => void): void {
  addEventListener('storage', ({ key, oldValue, newValue }) => {
    if (key !== 'kestro_user') return;
    const idOf = (stored: string | null) => (JSON.parse(stored ?? '{}') as StoredUser).id;
    const before = idOf(oldValue);
    if (before === idOf(newValue)) return;
    // An ended session keeps its data for the same user.
    if (before && before !== dataOwner()) userLeaves();
    restart();
  });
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
  if (owner && owner !== next) userLeaves();
  else saveItem(OWNER, null);
}
