/*
 * Lets a signed-in user move the account to another phone number, using the shared account form
 * for entry and SMS verification. Submitting sends number and code to the service, stores the
 * returned user and then announces the changed profile. If the request fails, the profile is read
 * to find out whether the change was made all the same.
 */
import { html } from 'lit-html';
import { emit, icon, kxMaskPhone, phoneNumber } from '../core';
import { API, KestroAuth, send, within, type AccountReply, type ServiceError, type UserProfile } from '../net';
import { readProfile } from '../net/session/account-calls';
import { showAccountForm } from './account-form';

const LOOK_MS = 5000;

async function bind(phone: string, code: string): Promise<UserProfile | undefined> {
  try {
    return (await send<AccountReply>('POST', API.phoneRebind, { phone, code })).user;
  } catch (error) {
    // Only the reply may have been lost: the code is used up then, and signing in with the old number would create a new account.
    const user = await within(LOOK_MS, readProfile()).catch(() => undefined);
    // The profile already has the new number, so the lost reply counts as a success. In any other
    // case the first error is reported, not that of the look-up.
    if (phoneNumber(user?.phone) === phone) return user;
    throw error;
  }
}

/** Binds another phone number to the account. */
export function showRebindPhone(): void {
  const current = phoneNumber(KestroAuth.getUser()?.phone);
  showAccountForm({
    id: 'kx-zrebind',
    title: '换绑手机',
    subtitle: '验证后绑定新号码',
    ids: { phone: 'kx-zrb-phone', code: 'kx-zrb-code', send: 'kx-zrb-send', submit: 'kx-zrb-ok' },
    phoneLabel: '请输入新手机号',
    submitLabel: '更换号码',
    submittingLabel: '换绑中…',
    layout: (phoneAndCode) => html`<div class="card account-current">
        ${icon('phone')}
        <p>当前号码 ${kxMaskPhone(current) || '—'}</p>
        <span class="chip accent">已绑定</span>
      </div>
      <h3>新号码验证</h3>
      ${phoneAndCode}
      <p class="account-hint">验证码发送至新号码，用于核验归属</p>`,
    refusePhone: (phone) => (phone === current ? '新号码与当前号码相同' : undefined),
    async submit(phone, code) {
      try {
        KestroAuth._setUser(await bind(phone, code));
      } catch (error) {
        const { status, isRefusal, message } = error as ServiceError;
        // Status 0, a failed connection, is no refusal and is left to the form. A 409 has its own
        // text; other refusals show the service's message, if there is one.
        if (status === 0) throw error;
        return { refused: status === 409 ? '该号码已被其他账号绑定' : (isRefusal && message) || '换绑失败' };
      }
      // Emitted after the user is stored, so that listeners don't read the old number.
      emit('profile-changed');
      return { done: '换绑成功' };
    },
  });
}
