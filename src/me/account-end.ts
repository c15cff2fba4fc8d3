import { coverApp } from '../account';
import { $, $$, App, closeTopOverlay, kxConfirmDialog, toast } from '../core';
import { confirmed } from '../core/ui/confirmed';
import { holdReload, KestroAuth, loadTokens, mayReload, ServiceError, within } from '../net';

const READ_MS = 700;
const LOGOUT_MS = 3000;

/** Shows the sign-in screen by reloading the page, or without a reload while a recording is being sent. */
export function showSignIn(): void {
  // The user may have signed in again in another window.
  if (loadTokens().access) return;
  if (mayReload()) return location.reload();
  // The session may end again while the form is open: what is typed there stays.
  if ($('[data-kx-overlay="gate"]')) return;
  // Closes all overlays. A fixed number of tries, because an overlay of another script may refuse to close.
  $$('[data-kx-overlay]').forEach(closeTopOverlay);
  coverApp();
}

function startAnew(message: string, allowReload?: () => void): void {
  toast(message);
  setTimeout(() => {
    allowReload?.();
    showSignIn();
  }, READ_MS);
}

/** Signing out ends a running recording: who has forgotten it would lose the rest of the meeting. */
const mayEndRecording = () =>
  confirmed({ title: '正在录音，仍要退出登录？', body: '退出后录音会结束，已录内容保存在本机。', okLabel: '退出登录', danger: true });

export async function logOut(): Promise<void> {
  if (App.recording && !(await mayEndRecording())) return;
  // The local session ends at once. The service is informed too, but a missing reply delays nobody.
  await within(LOGOUT_MS, KestroAuth.logout()).catch(() => undefined);
  startAnew('已退出登录');
}

/** Deletes the account after a confirmation. Resolves once that is done or cancelled. */
export function deleteAccount(): Promise<void> {
  return new Promise((resolve) =>
    kxConfirmDialog({
      title: '确定注销账号？',
      body: '· 全部录音、纪要与翻译记录将删除\n· 进入 30 天注销保护期，期间不可登录恢复',
      okLabel: '注销账号',
      danger: true,
      onCancel: resolve,
      onOk: () => {
        // An ended session would reload the page before the message is read.
        const allowReload = holdReload('account deletion');
        KestroAuth.deleteAccount()
          .then(
            () => startAnew('账号已注销', allowReload),
            (error) => {
              toast((error instanceof ServiceError && error.isRefusal && error.message) || '注销失败，请检查网络后重试');
              setTimeout(allowReload, READ_MS);
            },
          )
          .finally(resolve);
      },
    }),
  );
}
