import { loadJson, saveJson } from '../../net';
import { deedOf, idOf, type Waiting } from './groups';

const KEY = 'kx_sent_drafts';
const MOST = 100;

interface LetGo {
  recordId: string;
  deed: string;
  id: string;
}

const all = () => loadJson<LetGo[]>(KEY) ?? [];
const without = (id: string) => all().filter((one) => one.id !== id);

/**
 * What the user has let go, also when the page was killed before it was known to have gone out. A role that was slower
 * than the others may draft the same once more: nobody is to take that for the first one.
 */
export const letGo = {
  isAny: (recordId: string): boolean => all().some((one) => one.recordId === recordId),
  isAnother: (recordId: string, draft: Waiting): boolean => all().some((one) => one.recordId === recordId && one.deed === deedOf(draft) && one.id !== idOf(draft)),
  add: (recordId: string, draft: Waiting) => saveJson(KEY, [...without(idOf(draft)), { recordId, deed: deedOf(draft), id: idOf(draft) }].slice(-MOST)),
  remove: (draft: Waiting) => saveJson(KEY, without(idOf(draft))),
};
