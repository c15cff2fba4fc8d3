import { saveWithCopy } from './own-copy';
import { loadJson, storedKeys } from './storage';
import { dataOwner, userIsLeaving } from './user-change';

export { ownIsBack } from './own-copy';

const placeOf = (name: string) => `of ${dataOwner()}: ${name}`;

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
