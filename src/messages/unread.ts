import { emit, firstAnswers } from '../core';
import { API, loadTokens, read } from '../net';

declare module '../core/events' {
  interface AppEvents {
    /** The service's number of unread messages. */
    'unread-counted': number;
  }
}

const EVERY_MS = 60_000;

/** The last request has failed. */
let hasFailed = false;

/**
 * Updates the number of unread messages. After a failure, the previous state stays. The next success tells the shown page that
 * the service is back, as the browser tells it of the network: what failed to load is read again.
 */
export async function refreshUnread(): Promise<void> {
  const { access, refresh } = loadTokens();
  if (!access && !refresh) return;
  const answer = await read<{ unread?: number }>(API.notificationsUnread, { retries: 0 }).catch(() => undefined);
  if (!answer) return void (hasFailed = true);
  // A hidden page reads everything again when it is shown.
  if (hasFailed && !document.hidden) dispatchEvent(new Event('online'));
  hasFailed = false;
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
