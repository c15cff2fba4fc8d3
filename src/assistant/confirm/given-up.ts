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
  add: (ids: string[]) => keep([...new Set([...givenUp.ids, ...ids])]),
  remove: (ids: string[]) => keep(givenUp.ids.filter((id) => !ids.includes(id))),
};

/** Written only when it changes: another tab's latest word may not have reached this one, and would be lost. */
function keep(ids: string[]): void {
  if (ids.length !== givenUp.ids.length) saveJson(KEY, ids);
}
