import { kxConfirmDialog } from '../../core';
import { draftOf, hasOwnText } from '../../core/drafts/draft';
import { typed } from '../../core/ui/typed';
import { contentOf, draftsOf, idOf, newestOf, type ApprovalGroup, type PendingDraft } from './groups';

/** The name under which the user's own version of a drafted text is kept. */
export const editKey = (id: string) => `mail:${id}`;

export const isEdited = (id: string) => typed.has(editKey(id));

export const EDIT_IS_LOST = '你改过的正文会一起丢弃。';

/** Refuses a draft. Asks first when the user's own text would be lost. */
export function decline(draft: PendingDraft, refuse: () => void): void {
  if (!isEdited(idOf(draft))) return refuse();
  kxConfirmDialog({ title: '不发送这份草稿？', body: EDIT_IS_LOST, okLabel: '不发送', danger: true, onOk: refuse });
}

/** The text that would be sent: the user's own version, or else the drafted one. */
export const draftText = (draft: PendingDraft) => typed.text(editKey(idOf(draft)), draftOf(draft.approval).body);

const MOST_CHARACTERS = 8000;

/** The text to send with an approval. A drafted text over the service's limit is left out: the service then sends its own copy. */
export function textToSend(draft: PendingDraft): { edited_body?: string; problem?: string } {
  if (!hasOwnText(draft.approval)) return {};
  const drafted = draftOf(draft.approval).body;
  const text = draftText(draft);
  if (!text.trim()) return drafted.trim() ? { problem: '正文不能为空' } : {};
  if (text.length <= MOST_CHARACTERS) return { edited_body: text };
  return text === drafted ? {} : { problem: `正文不能超过 ${MOST_CHARACTERS} 字` };
}

/** The assistant's latest draft, where the user's own version hides it. */
export function draftBehind(group: ApprovalGroup): PendingDraft | undefined {
  const newest = newestOf(draftsOf(group));
  const isSame = contentOf(newest.approval) === contentOf(group.approval) && draftOf(newest.approval).body === draftText(group);
  return isEdited(idOf(group)) && !isSame ? newest : undefined;
}
