import { kxConfirmDialog } from '../../core';
import { draftOf, hasOwnText } from '../../core/drafts/draft';
import { typed } from '../../core/ui/typed';
import { draftsOf, idOf, newestOf, wordingOf, type ApprovalGroup, type Waiting } from './groups';

/** The user's own version of a drafted text; it outlasts the page. */
export const editOf = (id: string) => `mail:${id}`;

export const isWritten = (id: string) => typed.has(editOf(id));

export const TEXT_GOES = '你改过的正文会一起丢弃。';

/** What the user has written themselves doesn't go with one tap. */
export function decline(draft: Waiting, refuse: () => void): void {
  if (isWritten(idOf(draft))) kxConfirmDialog({ title: '不发送这份草稿？', body: TEXT_GOES, okLabel: '不发送', danger: true, onOk: refuse });
  else refuse();
}

/** What would go out: the draft, or what the user has made of it. */
export const textOf = (draft: Waiting) => typed.text(editOf(idOf(draft)), draftOf(draft.approval).body);

const LONGEST = 8000;

/** The text to send: the one in its field. A text that is longer than the service takes back goes out as it was drafted. */
export function outgoing(draft: Waiting): { edited_body?: string; problem?: string } {
  if (!hasOwnText(draft.approval)) return {};
  const drafted = draftOf(draft.approval).body;
  const text = textOf(draft);
  if (!text.trim()) return drafted.trim() ? { problem: '正文不能为空' } : {};
  if (text.length <= LONGEST) return { edited_body: text };
  return text === drafted ? {} : { problem: `正文不能超过 ${LONGEST} 字` };
}

/** What the assistant has drafted last, where the user's own version stands in its place. */
export function draftBehind(group: ApprovalGroup): Waiting | undefined {
  const newest = newestOf(draftsOf(group));
  const isSame = wordingOf(newest.approval) === wordingOf(group.approval) && draftOf(newest.approval).body === textOf(group);
  return isWritten(idOf(group)) && !isSame ? newest : undefined;
}
