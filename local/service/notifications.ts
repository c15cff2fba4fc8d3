/*
 * Keeps an account's messages on a shelf that starts with a welcome; `notify` changes that list in
 * place, so `messagesOf` must return the stored array.
 */
import { newId, shelf, type Account } from './store';

export interface Notification {
  id: string;
  category: string;
  title: string;
  body?: string;
  created_at: string;
  read_at: string | null;
  payload?: object;
}

/**
 * The spread comes first, so the message can't override these three fields.
 */
const newMessage = (message: Pick<Notification, 'category' | 'title' | 'body' | 'payload'>): Notification =>
  ({ ...message, id: newId(), created_at: new Date().toISOString(), read_at: null });

/** Newest first. */
export const messagesOf = (account: Account) =>
  shelf(account, 'notifications', () => [newMessage({ category: 'system', title: '欢迎使用', body: '这是本地服务的示例消息。' })]);

export function notify(account: Account, message: Parameters<typeof newMessage>[0]): void {
  messagesOf(account).unshift(newMessage(message));
}
