import { emit } from './events';
import { navigateTo } from './places/navigation';
import { openRecord } from './records';
import type { IconName } from './ui/icons';

declare module './events' {
  interface AppEvents {
    'message-kind-defined': void;
  }
}

export interface Notification {
  id: string;
  category: string;
  title?: string;
  body?: string;
  created_at: string;
  read_at?: string | null;
  payload?: { record_id?: string; url?: string; filename?: string; job_id?: string };
}

/** Tones: "r" alert, "w" warning, "g" success, "mute"; by default the accent colour. */
export interface MessageTag {
  text: string;
  tone?: 'r' | 'w' | 'g' | 'mute';
}

export type MessageGroup = 'approve' | 'summary' | 'todo' | 'report' | 'account';

/** How the message centre shows and opens a category of notifications. */
export interface MessageKind {
  group: MessageGroup;
  icon?: IconName;
  tag?: MessageTag | ((notification: Notification) => MessageTag);
  /** Runs on a tap. Without it, a tap only marks the notification as read. */
  open?(notification: Notification): unknown;
  /** Leaves the message centre open after a tap. */
  staysOpen?: boolean;
}

/** `other`: where messages that are about no recording lead, and `of` what they want there. */
const opensRecord = (view: string, other = view, of?: string) => ({ payload }: Notification) => {
  if (payload?.record_id) void openRecord(payload.record_id, view);
  else navigateTo(other, of);
};

/** Categories with their defaults; features replace theirs with `defineMessageKind`. */
const kinds = new Map<string, MessageKind>(Object.entries({
  approval_pending: { group: 'approve', icon: 'warning', tag: { text: '待确认', tone: 'w' }, open: opensRecord('confirm', 'todohub', 'drafts') },
  agent_done: { group: 'summary', icon: 'spark', tag: { text: 'AI成稿', tone: 'g' }, open: opensRecord('summary') },
  export_ready: { group: 'summary' },
  commitment_overdue: { group: 'todo', icon: 'clock', tag: { text: '逾期', tone: 'r' }, open: () => navigateTo('initiatives', 'overdue') },
  todo_due: { group: 'todo' },
  weekly_digest: { group: 'report', icon: 'chart', tag: { text: '周报' }, open: () => navigateTo('insight', '7') },
  system: { group: 'account', tag: { text: '系统', tone: 'mute' } },
}));

/** Defines a category. Called by the feature that the messages are about. */
export function defineMessageKind(category: string, kind: MessageKind): void {
  kinds.set(category, kind);
  emit('message-kind-defined');
}

export function kindOf({ category }: Notification): MessageKind {
  return kinds.get(category) ?? { group: 'account' };
}
