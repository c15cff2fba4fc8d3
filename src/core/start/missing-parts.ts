import { mayReload } from '../../net';
import { isUnasked } from '../../net/fetch-ahead';
import { kxConfirmDialog, toast } from '../ui';
import { endToast } from '../ui/toast';

let asking = false;

function ask(): void {
  if (asking) return;
  asking = true;
  // The tapped control may have told of the failure already.
  endToast();
  kxConfirmDialog({
    title: '这部分没有加载出来',
    body: '网络不稳，或应用刚刚更新。重新打开后再试。',
    okLabel: '重新打开',
    onOk: reopen,
    onCancel: () => (asking = false),
  });
}

export function reopen(): void {
  asking = false;
  // No waiting until a reload is safe: it would surprise the user later.
  if (navigator.onLine) return mayReload() ? location.reload() : toast('录音或播放结束后再试');
  // Without a network, a reload would lead to the browser's error page.
  toast('网络不稳，请稍后再试');
  addEventListener('online', ask, { once: true });
}

/** True for a module that was fetched and threw while loading: a reload wouldn't help. Errors of a failed fetch mention the import. */
const isFaulty = ({ message }: Error) => !/import|preload/i.test(message);

/**
 * Offers a reload when a module can't be fetched: without a network, or after an update that has replaced the page's
 * files. The user decides when, because fields may hold unsent text.
 */
export function installMissingParts(): void {
  addEventListener('vite:preloadError', (event) => {
    // On iPhones, the new page gets this message for imports of the page before the reload.
    if (!(event instanceof Event)) return;
    // This event comes before the import rejects, which marks those of `fetchAhead`.
    setTimeout(() => isUnasked(event.payload) || isFaulty(event.payload) || ask());
  });
}
