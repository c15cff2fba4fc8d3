import { typed } from '../../core/typed';
import { draftOf } from '../runs/draft';
import { draftsOf, idOf, newestOf, wordingOf, type ApprovalGroup, type Waiting } from './groups';

/** The user's own version of a drafted text; it outlasts the page. */
export const editOf = (id: string) => `mail:${id}`;

/** What would go out: the draft, or what the user has made of it. */
export const textOf = (draft: Waiting) => typed.text(editOf(idOf(draft)), draftOf(draft.approval).body);

/** What the assistant has drafted last, where the user's own version stands in its place. */
export function draftBehind(group: ApprovalGroup): Waiting | undefined {
  const newest = newestOf(draftsOf(group));
  const isSame = wordingOf(newest.approval) === wordingOf(group.approval) && draftOf(newest.approval).body === textOf(group);
  return typed.has(editOf(idOf(group))) && !isSame ? newest : undefined;
}
