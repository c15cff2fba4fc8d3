/*
 * Decides from a notification's category how it is grouped, labelled and opened.
 */
import { navigateTo, openRecord } from '../core';
import { messageKind, type MessageKind, type Notification } from '../core/message-kinds';

/**
 * With a record_id, the message opens that record at the given view; without one, it leads to the
 * view alone.
 */
const opensRecord = (view: string) => ({ payload }: Notification) => {
  if (payload?.record_id) void openRecord(payload.record_id, view);
  else navigateTo(view);
};

/** What is known without the features' help. */
const KINDS: { [category: string]: MessageKind } = {
  approval_pending: { group: 'approve', icon: 'warning', tag: { text: '待确认', tone: 'w' }, open: opensRecord('confirm') },
  agent_done: { group: 'summary', icon: 'spark', tag: { text: 'AI成稿', tone: 'g' }, open: opensRecord('summary') },
  export_ready: { group: 'summary' },
  commitment_overdue: { group: 'todo', icon: 'clock', tag: { text: '逾期', tone: 'r' }, open: () => navigateTo('initiatives') },
  todo_due: { group: 'todo' },
  weekly_digest: { group: 'report', icon: 'chart', tag: { text: '周报' }, open: () => navigateTo('insight') },
  system: { group: 'account', tag: { text: '系统', tone: 'mute' } },
};

/**
 * A kind from messageKind takes precedence over the table above. An unknown category still gets a
 * result: the account group, with neither tag nor open action.
 */
export function kindOf({ category }: Notification): MessageKind {
  return messageKind(category) ?? KINDS[category] ?? { group: 'account' };
}
