import { coverApp } from '../account';
import { $$, closeTopOverlay, kxConfirmDialog, toast } from '../core';
import { KestroAuth, loadTokens, mayReload, ServiceError, within } from '../net';

const READ_MS = 700;
const LOGOUT_MS = 3000;

/** The sign-in screen follows with a new start; while a recording is still on its way, it comes without one. */
export function showSignIn(): void {
  // They may have signed in again meanwhile, in another window.
  if (loadTokens().access) return;
  if (mayReload()) return location.reload();
  // The next person finds nothing open. Once for each: one of an outside script may not go.
  $$('[data-kx-overlay]').forEach(closeTopOverlay);
  coverApp();
}

function startAnew(message: string): void {
  toast(message);
  setTimeout(showSignIn, READ_MS);
}

export async function logOut(): Promise<void> {
  // On this device it is done at once; the service should hear of it, but a silent line holds nobody.
  await within(LOGOUT_MS, KestroAuth.logout()).catch(() => undefined);
  startAnew('已退出登录');
}

/** Asks first. Resolves once the account is deleted, or stays as it was. */
export function deleteAccount(): Promise<void> {
  return new Promise((resolve) =>
    kxConfirmDialog({
      title: '确定注销账号？',
      body: '· 全部录音、纪要与翻译记录将删除\n· 进入 30 天注销保护期，期间不可登录恢复',
      okLabel: '注销账号',
      danger: true,
      onCancel: resolve,
      onOk: () => {
        KestroAuth.deleteAccount()
          .then(
            () => startAnew('账号已注销'),
            (error) => toast(error instanceof ServiceError && error.isRefusal ? error.message : '注销失败，请检查网络后重试'),
          )
          .finally(resolve);
      },
    }),
  );
}
