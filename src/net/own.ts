import { fetchAhead } from './fetch-ahead';
import { loadJson, saveItem, storedKeys } from './storage';
import { dataOwner, userIsLeaving, whenUserLeaves } from './user-change';

/** `saveItem` for texts that exist only on this device: the database gets a copy at once. */
export function saveWithCopy(key: string, text: string | null): boolean {
  if (!saveItem(key, text)) return false;
  void fetchAhead(() => import('./own-copy')).then((code) => code?.copySoon(key));
  return true;
}

const placeOf = (name: string, user = dataOwner()) => `of ${user}: ${name}`;

/** Data of the current user that exists only on this device. Each key begins with the user's id, so other users never see it. */
export const own = {
  get: <Value>(name: string): Value | undefined => loadJson<Value>(placeOf(name)) ?? undefined,

  /** Removes the entry when there is no value. False when storage is full or the user has left. */
  set: (name: string, value?: unknown): boolean =>
    dataOwner() !== undefined && !userIsLeaving() && saveWithCopy(placeOf(name), value === undefined ? null : JSON.stringify(value)),

  /** The names with this beginning. */
  names: (beginning = ''): string[] =>
    storedKeys().filter((key) => key.startsWith(placeOf(beginning))).map((key) => key.slice(placeOf('').length)),
};

whenUserLeaves((deleted) => {
  if (!deleted) return;
  for (const key of storedKeys()) if (key.startsWith(placeOf('', deleted)) || key === `kx_profile_x_${deleted}`) saveWithCopy(key, null);
});
