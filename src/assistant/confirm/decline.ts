import { kxConfirmDialog } from '../../core';
import { typed } from '../../core/typed';
import { idOf, type Waiting } from './groups';
import { editOf } from './text';

export const isEdited = (draft: Waiting) => typed.has(editOf(idOf(draft)));
export const EDIT_GOES = '你改过的正文会一起丢弃。';

/** What the user has written themselves doesn't go with one tap. */
export function decline(draft: Waiting, refuse: () => void): void {
  if (isEdited(draft)) kxConfirmDialog({ title: '不发送这份草稿？', body: EDIT_GOES, okLabel: '不发送', danger: true, onOk: refuse });
  else refuse();
}
