import { plugin } from '../shell';
import { withApiBase } from './api-base';
import { boundedOriginalFetch } from './bounded-fetch';
import { ServiceError } from './service';
import { ensureFreshToken } from './session';
import { API_PREFIX } from './settings';
import { saveItem } from './storage';
import { clearTokens, hasConsent, loadTokens, loadUser, saveTokens, saveUser, type AuthReply, type UserProfile } from './tokens';
import { dataOwner, putWordsAside, userLeaves, whileUserStays } from './user-change';

export interface SmsSendReply {
  ok?: boolean;
  /** Present when a code was sent. */
  ttl_sec?: number;
  error?: { message?: string };
}

export interface AccountReply {
  ok?: boolean;
  user?: UserProfile;
  message?: string;
  error?: { message?: string };
}

/** Why the service refused, in its own words. */
export const refusalOf = ({ message, error }: Pick<AccountReply, 'message' | 'error'>) => message || error?.message || undefined;

const oneKey = () => import('./one-key');

/** Which device somebody signs in from: wanted only then. */
const device = async () => (await import('./device')).buildDeviceBody();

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

  async sendSms(phone: string): Promise<SmsSendReply> {
    return (await send('auth/sms/send', { phone })).json() as Promise<SmsSendReply>;
  },

  async verifySms(phone: string, code: string): Promise<AuthReply> {
    return stored(await send('auth/sms/verify', { phone, code, device: await device() }));
  },

  /** Turns a session without a phone account into one. */
  async upgrade(phone: string, code: string): Promise<AuthReply> {
    return stored(await send('auth/upgrade', { phone, code }, await currentBearer()));
  },

  /** The one SMS sign-in that screens call. */
  loginOtp(phone: string, code: string): Promise<AuthReply> {
    const withoutAccount = loadTokens().access !== null && KestroAuth.isAnonymous();
    return withoutAccount ? KestroAuth.upgrade(phone, code) : KestroAuth.verifySms(phone, code);
  },

  async onekey(token: string, platform?: string): Promise<AuthReply> {
    return signIn('auth/onekey', { token, platform: platform ?? (await import('./device')).detectPlatform() });
  },

  passwordLogin(phone: string, password: string): Promise<AuthReply> {
    return signIn('auth/password/login', { phone, password });
  },

  passwordReset(phone: string, code: string, newPassword: string): Promise<AuthReply> {
    return signIn('auth/password/reset', { phone, code, new_password: newPassword });
  },

  /** Keeps a changed profile; one that arrives after a logout is dropped. */
  _setUser(user: UserProfile | null | undefined): void {
    if (user && loadTokens().access) saveUser(user);
  },

  async updateProfile(patch: Partial<UserProfile> = {}): Promise<AccountReply> {
    return withUserKept(send('auth/me', patch, await currentBearer(), 'PATCH'));
  },

  async setPassword(newPassword: string, oldPassword?: string): Promise<AccountReply> {
    return withUserKept(send('auth/password/set', { new_password: newPassword, old_password: oldPassword || undefined }, await currentBearer()));
  },

  /** Signs out only once the service has accepted the deletion; a refusal rejects with the service's words. */
  async deleteAccount(): Promise<AccountReply> {
    const response = await send('auth/me/delete', {}, await currentBearer());
    const reply = (await response.json()) as AccountReply;
    if (!response.ok || reply.ok === false) {
      const own = refusalOf(reply);
      throw new ServiceError(own ?? `HTTP ${response.status}`, response.status, own && 'REFUSED');
    }
    signOut();
    putWordsAside();
    return reply;
  },

  /** Signs out at once, whatever becomes of the request. */
  async logout(all = false): Promise<unknown> {
    const sent = send('auth/logout', { all: Boolean(all), refresh_token: loadTokens().refresh ?? undefined }, bearer());
    const user = dataOwner();
    signOut();
    putWordsAside(user);
    return (await sent).json();
  },
};

function signOut(): void {
  clearTokens();
  saveItem('kx_entry', null);
  userLeaves();
}

/** An empty value when nobody is signed in; the service accepts that on the calls that take a session along. */
function bearer(): string {
  const { access } = loadTokens();
  return access ? `Bearer ${access}` : '';
}

async function currentBearer(): Promise<string> {
  await whileUserStays(ensureFreshToken());
  return bearer();
}

function send(path: string, body: object, authorization?: string, method = 'POST'): Promise<Response> {
  return boundedOriginalFetch(withApiBase(API_PREFIX + path), {
    method,
    headers: { 'Content-Type': 'application/json', ...(authorization === undefined ? {} : { Authorization: authorization }) },
    body: JSON.stringify(body),
  });
}

async function kept<Reply>(response: Response, keep: (reply: Reply) => void): Promise<Reply> {
  const reply = (await response.json()) as Reply;
  keep(reply);
  return reply;
}

const stored = (response: Response) => kept<AuthReply>(response, saveTokens);

/** Takes the present session along, whose data the service then adds to the account. */
async function signIn(path: string, body: object): Promise<AuthReply> {
  const authorization = await currentBearer();
  return kept<AuthReply>(await send(path, { ...body, device: await device() }, authorization), (reply) => reply.access && saveTokens(reply));
}

async function withUserKept(asked: Promise<Response>): Promise<AccountReply> {
  const reply = await whileUserStays(asked.then((response) => response.json() as Promise<AccountReply>));
  KestroAuth._setUser(reply.user);
  return reply;
}
