import { typed } from '../../core/typed';
import { draftOf } from '../runs/draft';
import { idOf, newestOf, type ApprovalGroup, type Waiting } from './groups';

/** The user's own version of a drafted text; it outlasts the page. */
export const editOf = (id: string) => `mail:${id}`;

/** What would go out: the draft, or what the user has made of it. */
export const textOf = (draft: Waiting) => typed.text(editOf(idOf(draft)), draftOf(draft.approval).body);

/** The assistant's own latest text, where the user's stands in its place. */
export function draftBehind(group: ApprovalGroup): string | undefined {
  const { body } = draftOf(newestOf([group, ...group.duplicates]).approval);
  return typed.has(editOf(idOf(group))) && body.trim() && body !== textOf(group) ? body : undefined;
}
