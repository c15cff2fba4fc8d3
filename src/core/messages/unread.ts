import { API, fetchJson, loadTokens, readEnvelope } from '../../net';

const EVERY_MS = 60_000;
const RETRY_MS = 5000;

let show: (hasUnread: boolean) => void = () => undefined;
let retry = 0;

/** Asks whether there are unread messages. When that fails, what was known stays, and one more try follows soon. */
export async function refreshUnread(isRetry = false): Promise<void> {
  const { access, refresh } = loadTokens();
  if (!access && !refresh) return;
  const { ok, data } = await fetchJson(API.notificationsUnread)
    .then((response) => readEnvelope<{ unread?: number }>(response))
    .catch(() => ({ ok: false, data: undefined }));
  if (ok) return show(Number(data?.unread) > 0);
  if (isRetry || retry) return;
  retry = window.setTimeout(() => {
    retry = 0;
    void refreshUnread(true);
  }, RETRY_MS);
}

export function whenUnreadKnown(handler: (hasUnread: boolean) => void): void {
  show = handler;
}

export function watchUnread(): void {
  void refreshUnread();
  setInterval(() => void refreshUnread(), EVERY_MS);
}
