import { loadJson, saveJson } from '../../net';

const KEY = 'kx_undropped_drafts';

/**
 * Drafts that were given up for another one of the same action, while the service doesn't know it. Outlives the page,
 * and holds for every tab. It stays when the user signs out: back again, they would be offered a mail that has gone out.
 */
export const givenUp = {
  get ids(): string[] {
    return loadJson<string[]>(KEY) ?? [];
  },
  add: (ids: string[]) => saveJson(KEY, [...new Set([...givenUp.ids, ...ids])]),
  remove: (ids: string[]) => saveJson(KEY, givenUp.ids.filter((id) => !ids.includes(id))),
};
