import { withApiBase } from './api-base';
import { boundedOriginalFetch } from './bounded-fetch';
import { ensureFreshToken } from './session';
import { API_PREFIX } from './settings';
import { write } from './storage';
import { clearTokens, hasConsent, loadTokens, loadUser, saveTokens, type AuthReply } from './tokens';

export interface SmsSendReply {
  ok?: boolean;
  ttl_sec?: number;
  error?: { message?: string };
}

/** Signs the user in and out and keeps the account. A refusal completes with the service's reply. */
export const KestroAuth = {
  getUser: loadUser,
  hasConsent,

  async grantConsent() {
    write('kestro_consent', '1');
    return ensureFreshToken();
  },

  /** A currently valid access token for addresses that bypass the request layer, or "". */
  async freshAccess(): Promise<string> {
    await ensureFreshToken();
    return loadTokens().access ?? '';
  },

  sendSms: (phone: string) => post<SmsSendReply>('auth/sms/send', { phone }),

  async verifySms(phone: string, code: string): Promise<AuthReply> {
    const reply = await post<AuthReply>('auth/sms/verify', { phone, code });
    saveTokens(reply);
    return reply;
  },

  logout(all = false) {
    const { access, refresh } = loadTokens();
    const sent = post('auth/logout', { all, refresh_token: refresh ?? undefined }, { Authorization: access ? `Bearer ${access}` : '' });
    clearTokens();
    return sent;
  },
};

async function post<Reply>(path: string, body: object, headers: { [name: string]: string } = {}): Promise<Reply> {
  const response = await boundedOriginalFetch(withApiBase(API_PREFIX + path), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  });
  return (await response.json()) as Reply;
}
