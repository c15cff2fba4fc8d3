import { fetchAhead } from './fetch-ahead';
import { loadJson, saveItem, storedKeys } from './storage';
import { dataOwner, userIsLeaving, whenUserLeaves } from './user-change';

/** Stores what is nowhere else, or removes it for null. False when the device has no room. */
export function saveWithCopy(key: string, text: string | null): boolean {
  if (!saveItem(key, text)) return false;
  void fetchAhead(() => import('./own-copy')).then((code) => code?.copySoon(key));
  return true;
}

const placeOf = (name: string, user = dataOwner()) => `of ${user}: ${name}`;

/** What only this device has of its user: it stands under their id, and nobody else gets to see it. */
export const own = {
  get: <Value>(name: string): Value | undefined => loadJson<Value>(placeOf(name)) ?? undefined,

  /** Removes the entry when there is no value. False when the device has no room, and when its user has gone. */
  set: (name: string, value?: unknown): boolean =>
    dataOwner() !== undefined && !userIsLeaving() && saveWithCopy(placeOf(name), value === undefined ? null : JSON.stringify(value)),

  /** All that begin so. */
  names: (beginning = ''): string[] =>
    storedKeys().filter((key) => key.startsWith(placeOf(beginning))).map((key) => key.slice(placeOf('').length)),
};

whenUserLeaves((deleted) => {
  if (!deleted) return;
  for (const key of storedKeys()) if (key.startsWith(placeOf('', deleted)) || key === `kx_profile_x_${deleted}`) saveWithCopy(key, null);
});
