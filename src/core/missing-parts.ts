import { whenReloadIsSafe } from '../net';
import { kxConfirmDialog } from './ui';

/**
 * Most screens are fetched when they are first opened. That fails without a network, and after an update that has
 * replaced the page's files; a fresh start mends both. The user decides when, because text may stand in a field.
 */
export function installMissingParts(): void {
  let asking = false;
  addEventListener('vite:preloadError', () => {
    if (asking) return;
    asking = true;
    kxConfirmDialog({
      title: '这部分没有加载出来',
      body: '网络不稳，或应用刚刚更新。重新打开后再试。',
      okLabel: '重新打开',
      onOk: () => whenReloadIsSafe(() => location.reload()),
      onCancel: () => (asking = false),
    });
  });
}
