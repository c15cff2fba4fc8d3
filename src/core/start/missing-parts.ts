import { mayReload } from '../../net';
import { isUnasked } from '../../net/fetch-ahead';
import { kxConfirmDialog, toast } from '../ui';

let asking = false;

function ask(): void {
  if (asking) return;
  asking = true;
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
  // Later it would come unasked, in the middle of something else.
  if (navigator.onLine) return mayReload() ? location.reload() : toast('录音或播放结束后再试');
  // Now it would lead to the browser's error page, and away from what can be used without a network.
  toast('网络不稳，请稍后再试');
  addEventListener('online', ask, { once: true });
}

/** It came, but threw while it was loaded: a fresh start would mend nothing. What browsers say of one that didn't come names the import. */
const isFaulty = ({ message }: Error) => !/import|preload/i.test(message);

/**
 * Most screens are fetched when they are first opened. That fails without a network, and after an update that has
 * replaced the page's files; a fresh start mends both. The user decides when, because text may stand in a field.
 */
export function installMissingParts(): void {
  addEventListener('vite:preloadError', (event) => {
    // When a page starts anew on an iPhone, what the old one can no longer load is told to the new one.
    if (!(event instanceof Event)) return;
    // Told before whoever fetches it hears of the failure.
    setTimeout(() => isUnasked(event.payload) || isFaulty(event.payload) || ask());
  });
}
