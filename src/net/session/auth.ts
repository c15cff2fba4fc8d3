import { plugin } from '../../shell';
import { withApiBase } from '../api-base';
import { boundedOriginalFetch } from '../bounded-fetch';
import { API_PREFIX } from '../settings';
import { saveItem } from '../storage';
import { dataOwner, userLeaves, whileUserStays } from '../user-change';
import { ensureFreshToken } from './renewal';
import { clearTokens, hasConsent, loadTokens, loadUser, saveUser, type UserProfile } from './tokens';

export interface AccountReply {
  ok?: boolean;
  user?: UserProfile;
  message?: string;
  error?: { message?: string };
}

/** Why the service refused, in its own words. */
export const refusalOf = ({ message, error }: Pick<AccountReply, 'message' | 'error'>) => message || error?.message || undefined;

type Calls = typeof import('./account-calls');

/** A user may have left with the call. What is said while all that they had under way breaks off reaches nobody. */
const untilBrokenOff = () => new Promise((resolve) => setTimeout(resolve));

/** What needs the service anyway comes with the first call. */
const fetched = <Name extends keyof Calls>(name: Name) =>
  ((...args: never[]) =>
    whileUserStays(import('./account-calls')).then((calls) => (calls[name] as (...args: never[]) => unknown)(...args)).finally(untilBrokenOff)) as Calls[Name];

const oneKey = () => import('./one-key');

/**
 * Signs the user in and out and keeps the account. A refusal by the service completes with its reply, whose text the
 * screens show; only a network failure, a time-out or an unreadable reply rejects.
 */
export const KestroAuth = {
  getUser: loadUser,
  hasConsent,
  hasOneKeyBridge: () => Boolean(plugin('OneKey') ?? window.__kxInvokeNativeOneKey),
  oneKeyAvailable: async () => (await oneKey()).oneKeyAvailable(),
  getOneKeyToken: async () => (await oneKey()).getOneKeyToken(),

  grantConsent() {
    saveItem('kestro_consent', '1');
    return ensureFreshToken();
  },

  /** A currently valid access token for addresses that bypass the request layer, or "". */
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

  /** Keeps a changed profile; one that arrives after a logout is dropped. */
  _setUser(user: UserProfile | null | undefined): void {
    if (user && loadTokens().access) saveUser(user);
  },

  /** Signs out at once, whatever becomes of the request. */
  async logout(all = false): Promise<unknown> {
    const sent = sendAccount('auth/logout', { all: Boolean(all), refresh_token: loadTokens().refresh ?? undefined }, bearer()).finally(untilBrokenOff);
    signOut();
    return (await sent).json();
  },
};

export function signOut(isDeleted = false): void {
  const user = dataOwner();
  clearTokens();
  saveItem('kx_entry', null);
  userLeaves(isDeleted ? user : undefined);
}

/** An empty value when nobody is signed in; the service accepts that on the calls that take a session along. */
export function bearer(): string {
  const { access } = loadTokens();
  return access ? `Bearer ${access}` : '';
}

export function sendAccount(path: string, body: object, authorization?: string, method = 'POST'): Promise<Response> {
  return boundedOriginalFetch(withApiBase(API_PREFIX + path), {
    method,
    headers: { 'Content-Type': 'application/json', ...(authorization === undefined ? {} : { Authorization: authorization }) },
    body: JSON.stringify(body),
  });
}
