import type { LocalService } from '..';
import { flat, type Call, type Family } from '../http';

/** The SMS code for every phone number. */
export const SMS_CODE = '123456';

const wrongCode = () => flat({ message: '验证码错误或已过期' }, 400);
const PROFILE = ['display_name', 'occupation', 'locale', 'avatar', 'bio', 'gender', 'transcribe_lang'];

export function signIn({ store }: LocalService): Family {
  const withCode = ({ body }: Call) =>
    body.code === SMS_CODE ? flat(store.startSession(store.account(String(body.phone)))) : wrongCode();
  return {
    'POST auth/sms/send': ({ body }) =>
      /^\d{11}$/.test(String(body.phone)) ? flat({ ok: true, ttl_sec: 300 }) : flat({ ok: false, error: { message: '手机号格式不正确' } }, 400),
    'POST auth/sms/verify': withCode,
    'POST auth/upgrade': withCode,
    'POST auth/onekey': ({ body }) => {
      const phone = String(body.token).replace(/\D/g, '').padStart(11, '1').slice(-11);
      return flat(store.startSession(store.account(phone)));
    },
    'POST auth/password/login': ({ body }) => {
      const account = store.account(String(body.phone));
      const isRight = Boolean(account.password) && account.password === body.password;
      return isRight ? flat(store.startSession(account)) : flat({ message: '手机号或密码错误' }, 401);
    },
    'POST auth/password/reset': ({ body }) => {
      if (body.code !== SMS_CODE) return wrongCode();
      const account = store.account(String(body.phone));
      account.password = String(body.new_password);
      account.user.has_password = true;
      return flat(store.startSession(account));
    },
    'POST auth/refresh': ({ body }) => {
      const reply = store.refresh(String(body.refresh_token));
      return reply ? flat(reply) : flat({ message: 'refresh token expired' }, 401);
    },
    'POST auth/logout': () => flat({ ok: true }),
    'GET _features': () => ({ flags: {} }),
    'POST _telemetry': () => ({}),
  };
}

export function account({ store }: LocalService): Family {
  return {
    'POST me/device-info': () => ({}),
    'GET auth/me': ({ account }) => flat({ user: account.user }),
    'PATCH auth/me': ({ account, body }) => {
      for (const field of PROFILE) if (field in body) Object.assign(account.user, { [field]: body[field] });
      store.changed();
      return flat({ user: account.user });
    },
    'POST auth/password/set': ({ account, body }) => {
      if (account.password && account.password !== body.old_password) return flat({ ok: false, message: '原密码不正确' }, 400);
      account.password = String(body.new_password);
      account.user.has_password = true;
      store.changed();
      return flat({ ok: true, user: account.user });
    },
    'POST auth/phone/rebind': ({ account, body }) => {
      if (body.code !== SMS_CODE) return wrongCode();
      account.user.phone = String(body.phone);
      store.changed();
      return flat({ ok: true, user: account.user });
    },
    'POST auth/me/delete': ({ account }) => {
      store.remove(account);
      return flat({ ok: true });
    },
    'GET auth/me/export': ({ account }) =>
      new Response(JSON.stringify(account, null, 2), { headers: { 'Content-Type': 'application/json' } }),
  };
}
