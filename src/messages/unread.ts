import { emit, firstAnswers } from '../core';
import { API, loadTokens, read } from '../net';

declare module '../core/events' {
  interface AppEvents {
    /** How many messages the service counts as unread. */
    'unread-counted': number;
  }
}

const EVERY_MS = 60_000;

/** Asks whether there are unread messages. When that fails, what was known stays until the next look. */
export async function refreshUnread(): Promise<void> {
  const { access, refresh } = loadTokens();
  if (!access && !refresh) return;
  const answer = await read<{ unread?: number }>(API.notificationsUnread).catch(() => undefined);
  if (!answer) return;
  const unread = Number(answer.unread) || 0;
  showUnread(unread > 0);
  emit('unread-counted', unread);
}

function showUnread(hasUnread: boolean): void {
  const bell = document.getElementById('kx-top-msg')!;
  bell.classList.toggle('has-unread', hasUnread);
  bell.ariaLabel = hasUnread ? '消息中心，有未读消息' : '消息中心';
}

/** Begins once the first screen has its answers. */
export async function watchUnread(): Promise<void> {
  await firstAnswers;
  void refreshUnread();
  setInterval(() => void refreshUnread(), EVERY_MS);
}
