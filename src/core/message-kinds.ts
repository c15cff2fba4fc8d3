import { navigateTo } from './places/navigation';
import { openRecord } from './records';
import type { IconName } from './ui/icons';

export interface Notification {
  id: string;
  category: string;
  title?: string;
  body?: string;
  created_at: string;
  read_at?: string | null;
  payload?: { record_id?: string; url?: string; filename?: string; job_id?: string };
}

/** Tones: r alert, w warning, g success, mute; none is the accent. */
export interface MessageTag {
  text: string;
  tone?: 'r' | 'w' | 'g' | 'mute';
}

export type MessageGroup = 'approve' | 'summary' | 'todo' | 'report' | 'account';

/** What the message centre knows of a category of notifications. */
export interface MessageKind {
  group: MessageGroup;
  icon?: IconName;
  tag?: MessageTag | ((notification: Notification) => MessageTag);
  /** What a tap leads to; without it a tap only marks the notification as read. */
  open?(notification: Notification): unknown;
  /** What a tap does is done in the message centre, which stays open. */
  staysOpen?: boolean;
}

const opensRecord = (view: string) => ({ payload }: Notification) => {
  if (payload?.record_id) void openRecord(payload.record_id, view);
  else navigateTo(view);
};

/** Those that need no feature's help, and the place of those that do until it has come. */
const kinds = new Map<string, MessageKind>(Object.entries({
  approval_pending: { group: 'approve', icon: 'warning', tag: { text: '待确认', tone: 'w' }, open: opensRecord('confirm') },
  agent_done: { group: 'summary', icon: 'spark', tag: { text: 'AI成稿', tone: 'g' }, open: opensRecord('summary') },
  export_ready: { group: 'summary' },
  commitment_overdue: { group: 'todo', icon: 'clock', tag: { text: '逾期', tone: 'r' }, open: () => navigateTo('initiatives') },
  todo_due: { group: 'todo' },
  weekly_digest: { group: 'report', icon: 'chart', tag: { text: '周报' }, open: () => navigateTo('insight') },
  system: { group: 'account', tag: { text: '系统', tone: 'mute' } },
}));

/** Teaches the message centre a category. The feature that the messages are about calls it. */
export function defineMessageKind(category: string, kind: MessageKind): void {
  kinds.set(category, kind);
}

export function kindOf({ category }: Notification): MessageKind {
  return kinds.get(category) ?? { group: 'account' };
}
