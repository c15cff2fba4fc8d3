import { API } from '../endpoints';
import { read, send } from '../service';
import type { ServiceError } from '../service-error';
import { dataOwner, whileUserStays } from '../user-change';
import { bearer, KestroAuth, sendAccount, signOut } from './auth';
import { buildDeviceBody, detectPlatform } from './device';
import { ensureFreshToken } from './renewal';
import { loadTokens, profileOf, saveTokens, type AccountReply, type AuthReply, type UserProfile } from './tokens';

// Calls of `KestroAuth` for signing in and for changing the account.

interface SmsSendReply {
  ok?: boolean;
  /** Present when a code was sent. */
  ttl_sec?: number;
  error?: { message?: string };
}

export function sendSms(phone: string): Promise<SmsSendReply> {
  return sendAccount<SmsSendReply>('auth/sms/send', { phone });
}

export function verifySms(phone: string, code: string): Promise<AuthReply> {
  return stored(askToSignIn('auth/sms/verify', { phone, code, device: buildDeviceBody() }));
}

/** Adds a phone number to an anonymous session. */
export async function upgrade(phone: string, code: string): Promise<AuthReply> {
  return stored(askToSignIn('auth/upgrade', { phone, code }, await currentBearer()));
}

/** The one SMS sign-in that screens call. */
export function loginOtp(phone: string, code: string): Promise<AuthReply> {
  const withoutAccount = loadTokens().access !== null && KestroAuth.isAnonymous();
  return withoutAccount ? upgrade(phone, code) : verifySms(phone, code);
}

export const onekey = (token: string, platform = detectPlatform()) => signIn('auth/onekey', { token, platform });

export const passwordLogin = (phone: string, password: string) => signIn('auth/password/login', { phone, password });

export const passwordReset = (phone: string, code: string, newPassword: string) =>
  signIn('auth/password/reset', { phone, code, new_password: newPassword });

/** Reads the profile from the service. A read that is still under way may lack the latest change: it isn't shared. */
export async function readProfile(signal?: AbortSignal): Promise<UserProfile | undefined> {
  const { user } = await read<AccountReply>(API.me, { signal, anew: true });
  return user && profileOf(user);
}

export async function updateProfile(patch: Partial<UserProfile> = {}): Promise<AccountReply> {
  return withUserKept(sendAccount('auth/me', patch, await currentBearer(), 'PATCH'), patch);
}

export async function setPassword(newPassword: string, oldPassword?: string): Promise<AccountReply> {
  const passwords = { new_password: newPassword, old_password: oldPassword || undefined };
  return withUserKept(sendAccount('auth/password/set', passwords, await currentBearer()), { has_password: true });
}

/** The user whose deletion got no clear answer: the account may be gone, and its session with it. */
let unanswered: string | undefined;

/** Signs out only after the service has accepted the deletion; a refusal rejects with the service's message. */
export async function deleteAccount(): Promise<AccountReply> {
  const user = dataOwner();
  const mayBeGone = unanswered === user;
  unanswered = user;
  const reply = await send<AccountReply>('POST', API.accountDelete).catch((error: ServiceError) => {
    if (mayBeGone && error.status === 401 && !loadTokens().access) return {};
    if (error.isRefusal) unanswered = undefined;
    throw error;
  });
  signOut(true);
  return reply;
}

async function currentBearer(): Promise<string> {
  await whileUserStays(ensureFreshToken());
  return bearer();
}

/** Rejects from status 500 on, as without a reply: the service hasn't checked the code or the password. */
async function askToSignIn(path: string, body: object, authorization?: string): Promise<AuthReply> {
  const reply = await sendAccount<AuthReply>(path, body, authorization);
  if (Number(reply.status) >= 500) throw new Error(`HTTP ${reply.status}`);
  return reply;
}

async function stored(asked: Promise<AuthReply>): Promise<AuthReply> {
  const reply = await asked;
  saveTokens(reply);
  return reply;
}

/** Sends the present session along: the service moves its data to the account. */
async function signIn(path: string, body: object): Promise<AuthReply> {
  const authorization = await currentBearer();
  const reply = await askToSignIn(path, { ...body, device: buildDeviceBody() }, authorization);
  if (reply.access) saveTokens(reply);
  return reply;
}

/** `changed`: the fields that the service has accepted, if it doesn't return the profile. */
async function withUserKept(asked: Promise<AccountReply>, changed: Partial<UserProfile>): Promise<AccountReply> {
  const reply = await whileUserStays(asked);
  if (reply.ok) reply.user ??= { ...KestroAuth.getUser(), ...changed };
  KestroAuth._setUser(reply.user);
  return reply;
}
