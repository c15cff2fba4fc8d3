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

const kinds = new Map<string, MessageKind>();

/** Teaches the message centre a category. The feature that the messages are about calls it. */
export function defineMessageKind(category: string, kind: MessageKind): void {
  kinds.set(category, kind);
}

export function messageKind(category: string): MessageKind | undefined {
  return kinds.get(category);
}
