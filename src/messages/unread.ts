import { emit, firstAnswers } from '../core';
import { API, loadTokens, read } from '../net';

declare module '../core/events' {
  interface AppEvents {
    /** The service's number of unread messages. */
    'unread-counted': number;
  }
}

const EVERY_MS = 60_000;

/** Updates the number of unread messages. After a failure, the previous state stays. */
export async function refreshUnread(): Promise<void> {
  const { access, refresh } = loadTokens();
  if (!access && !refresh) return;
  const answer = await read<{ unread?: number }>(API.notificationsUnread).catch(() => undefined);
  if (!answer) return;
  const unread = Number(answer.unread) || 0;
  const bell = document.getElementById('kx-top-msg')!;
  bell.classList.toggle('has-unread', unread > 0);
  bell.ariaLabel = unread > 0 ? '消息中心，有未读消息' : '消息中心';
  emit('unread-counted', unread);
}

/** Starts after the first screen's requests, so as not to delay them. */
export async function watchUnread(): Promise<void> {
  await firstAnswers;
  void refreshUnread();
  setInterval(() => void refreshUnread(), EVERY_MS);
}
