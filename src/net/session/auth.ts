import { plugin } from '../../shell';
import { withoutNulls } from '../../shell/without-nulls';
import { withApiBase } from '../api-base';
import { boundedOriginalFetch } from '../bounded-fetch';
import { dataOf } from '../envelope';
import { RATE_MESSAGE } from '../request';
import type { ServiceError } from '../service-error';
import { API_PREFIX } from '../settings';
import { saveItem } from '../storage';
import { dataOwner, userLeaves, whileUserStays } from '../user-change';
import { ensureFreshToken } from './renewal';
import { clearTokens, hasConsent, loadTokens, loadUser, saveUser, type AccountReply, type UserProfile } from './tokens';

/** The reason for a refusal, as users read it. */
export const refusalOf = ({ message, error, status }: AccountReply) =>
  message || error?.message || (status === 429 ? RATE_MESSAGE : undefined);

type Calls = typeof import('./account-calls');

/**
 * Messages are dropped while a user leaves (`userIsLeaving`). A call may have signed the user out: it settles only after that,
 * so that the message about its result is shown.
 */
const untilUserHasLeft = () => new Promise((resolve) => setTimeout(resolve));

/** Loads the module with the calls on first use. */
const fetched = <Name extends keyof Calls>(name: Name) =>
  ((...args: never[]) =>
    whileUserStays(import('./account-calls'))
      .then((calls) => (calls[name] as (...args: never[]) => unknown)(...args))
      .finally(untilUserHasLeft)) as Calls[Name];

const oneKey = () => import('./one-key');

/**
 * Signs the user in and out and stores the profile. A refusal by the service resolves with its reply, whose message the
 * screens show; a network failure, a time-out or an unreadable reply rejects, and so does a sign-in while the service fails.
 */
export const KestroAuth = {
  getUser: loadUser,
  hasConsent,
  hasOneKeyBridge: () => plugin('OneKey').has('login') || Boolean(window.__kxInvokeNativeOneKey),
  oneKeyAvailable: async () => (await oneKey()).oneKeyAvailable(),
  getOneKeyToken: async () => (await oneKey()).getOneKeyToken(),

  grantConsent() {
    saveItem('kestro_consent', '1');
    return ensureFreshToken();
  },

  /** A valid access token, or "", for addresses that bypass `fetch`. */
  async freshAccess(): Promise<string> {
    await ensureFreshToken();
    return loadTokens().access ?? '';
  },

  isAnonymous: () => loadUser()?.is_anonymous !== false,

  sendSms: fetched('sendSms'),
  verifySms: fetched('verifySms'),
  upgrade: fetched('upgrade'),
  loginOtp: fetched('loginOtp'),
  onekey: fetched('onekey'),
  passwordLogin: fetched('passwordLogin'),
  passwordReset: fetched('passwordReset'),
  updateProfile: fetched('updateProfile'),
  setPassword: fetched('setPassword'),
  deleteAccount: fetched('deleteAccount'),

  /** Stores a changed profile; dropped when nobody is signed in any more. */
  _setUser(user: UserProfile | null | undefined): void {
    if (user && loadTokens().access) saveUser(user);
  },

  /** Signs out at once, also if the request fails. */
  async logout(all = false): Promise<unknown> {
    const session = { all: Boolean(all), refresh_token: loadTokens().refresh ?? undefined };
    const sent = sendAccount('auth/logout', session, bearer()).finally(untilUserHasLeft);
    signOut();
    return sent;
  },
};

export function signOut(isDeleted = false): void {
  const user = dataOwner();
  clearTokens();
  saveItem('kx_entry', null);
  userLeaves(isDeleted ? user : undefined);
}

/** The token of the present session, or an empty one, which the service accepts. */
export function bearer(): string {
  const { access } = loadTokens();
  return access ? `Bearer ${access}` : '';
}

/** Resolves with the reply, whose `ok` tells whether the service has agreed. Rejects without one. */
export async function sendAccount<Reply extends AccountReply>(
  path: string,
  body: object,
  authorization?: string,
  method = 'POST',
): Promise<Reply> {
  const response = await boundedOriginalFetch(withApiBase(API_PREFIX + path), {
    method,
    // In the browser's cache, a changed profile would wait for a read of it that hangs.
    cache: 'no-store',
    headers: { 'Content-Type': 'application/json', ...(authorization === undefined ? {} : { Authorization: authorization }) },
    body: JSON.stringify(body),
  });
  try {
    return withoutNulls({ ok: true, ...dataOf<Reply>(response.status, await response.text(), true) });
  } catch (error) {
    const { cause } = error as ServiceError;
    const { status } = response;
    // Gateways limit requests too, and don't always reply in JSON.
    if (!cause && status !== 429) throw error;
    return { ...(cause as Reply), ok: false, status };
  }
}
