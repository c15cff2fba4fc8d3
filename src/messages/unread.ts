import { firstAnswers } from '../core';
import { API, loadTokens, read } from '../net';

const EVERY_MS = 60_000;
const RETRY_MS = 5000;

let retry = 0;

/** Asks whether there are unread messages. When that fails, what was known stays, and one more try follows soon. */
export async function refreshUnread(isRetry = false): Promise<void> {
  const { access, refresh } = loadTokens();
  if (!access && !refresh) return;
  try {
    const { unread } = await read<{ unread?: number }>(API.notificationsUnread, { retries: 2 });
    showUnread(Number(unread) > 0);
  } catch {
    if (isRetry || retry) return;
    retry = window.setTimeout(() => {
      retry = 0;
      void refreshUnread(true);
    }, RETRY_MS);
  }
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
