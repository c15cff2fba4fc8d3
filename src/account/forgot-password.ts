import { html } from 'lit-html';
import { KestroAuth, refusalOf, reloadWhenSafe, saveItem } from '../net';
import { showAccountForm, type AccountForm } from './account-form';
import { passwordField } from './fields';

export interface ForgotPasswordOptions extends Pick<AccountForm, 'refusePhone'> {
  /** The current number, for a signed-in user who changes the password. */
  phone?: string;
  title?: string;
  subtitle?: string;
  /** Opens the app after the sign-in. By default, the page is reloaded as soon as nothing would be lost. */
  enter?: () => void;
}

/** Sets a new password after SMS verification, and signs the user in. */
export function showForgotPassword({
  phone,
  title = '找回密码',
  subtitle = '验证手机号后重置',
  refusePhone,
  enter = reloadWhenSafe,
}: ForgotPasswordOptions = {}): void {
  showAccountForm({
    id: 'kx-zforgot',
    title,
    subtitle,
    ids: { phone: 'kx-zfp-phone', code: 'kx-zfp-code', send: 'kx-zfp-send', submit: 'kx-zfp-ok' },
    phoneLabel: '请输入手机号',
    phone,
    refusePhone,
    submitLabel: '重置密码',
    submittingLabel: '重置中…',
    layout: (phoneAndCode) => html`<h3>身份验证</h3>
      ${phoneAndCode}
      <h3>设置新密码</h3>
      ${passwordField('kx-zfp-pw1', '请输入新密码', 'new-password')}
      ${passwordField('kx-zfp-pw2', '再次输入新密码', 'new-password')}
      <p class="account-hint accent">密码 6–64 位</p>`,
    async submit(target, code, value) {
      const password = value('kx-zfp-pw1');
      if (password.length < 6 || password.length > 64) return { refused: '密码需 6–64 位' };
      if (password !== value('kx-zfp-pw2')) return { refused: '两次输入的密码不一致' };
      const reply = await KestroAuth.passwordReset(target, code, password);
      if (!reply.access) return { refused: refusalOf(reply) || '重置失败，请检查验证码' };
      saveItem('kx_entry', 'phone');
      return { done: '密码已重置，正在登录…' };
    },
    finished: enter,
  });
}
