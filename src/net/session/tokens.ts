import { inForm } from '../list-of';
import { loadItem, loadJson, saveItem, saveJson } from '../storage';
import { noteUser } from '../user-change';
import { withoutNulls } from '../../shell/without-nulls';

export interface TokenSet {
  access: string | null;
  /** Unix seconds; 0 when not stored. */
  access_exp: number;
  refresh: string | null;
  refresh_exp: number;
}

export interface UserProfile {
  id?: string;
  phone?: string;
  display_name?: string;
  is_anonymous?: boolean;
  avatar?: string;
  occupation?: string;
  locale?: string;
  has_password?: boolean;
  transcribe_lang?: 'zh' | 'en' | 'auto' | '';
  gender?: string;
  bio?: string;
}

export interface AccountReply {
  ok?: boolean;
  user?: UserProfile;
  message?: string;
  error?: { message?: string };
  /** The HTTP status of a refusal. */
  status?: number;
}

/** The flat reply of the sign-in endpoints; `access` present means success. */
export interface AuthReply extends AccountReply {
  access?: string;
  access_exp_sec?: number;
  refresh?: string;
  refresh_exp_sec?: number;
}

export function nowSec(): number {
  return Math.floor(Date.now() / 1000);
}

export function loadTokens(): TokenSet {
  return {
    access: loadItem('kestro_access') || null,
    access_exp: Number(loadItem('kestro_access_exp')) || 0,
    refresh: loadItem('kestro_refresh') || null,
    refresh_exp: Number(loadItem('kestro_refresh_exp')) || 0,
  };
}

/** Tokens are renewed so long before they expire. */
export const EARLY_REFRESH_SEC = 300;

/** A new token can't be about to expire: if it seems so, this device's clock is ahead. */
const onThisClock = (expiry: number, leastSec: number) => String(expiry > nowSec() + EARLY_REFRESH_SEC ? expiry : nowSec() + leastSec);

export function saveTokens(reply: AuthReply): void {
  if (reply.access) {
    saveItem('kestro_auth_expired', null);
    saveItem('kestro_access', reply.access);
  }
  if (reply.access_exp_sec) saveItem('kestro_access_exp', onThisClock(reply.access_exp_sec, 600));
  if (reply.refresh) saveItem('kestro_refresh', reply.refresh);
  if (reply.refresh_exp_sec) saveItem('kestro_refresh_exp', onThisClock(reply.refresh_exp_sec, 7 * 86_400));
  if (reply.user) saveUser(reply.user);
}

export const SESSION_KEYS = ['kestro_access', 'kestro_access_exp', 'kestro_refresh', 'kestro_refresh_exp', 'kestro_user'];

export function clearTokens(): void {
  for (const key of SESSION_KEYS) saveItem(key, null);
}

/** A profile in the page's form: with its id as text. */
export const profileOf = (user: UserProfile): UserProfile => inForm(withoutNulls(user), { texts: ['id', 'phone'] });

export function loadUser(): UserProfile | null {
  const stored = loadJson<UserProfile>('kestro_user');
  return stored && profileOf(stored);
}

/**
 * Replaces the stored profile: a field missing from the reply may have been emptied on another device. Only the identity stays
 * when it is missing.
 */
export function saveUser(sent: UserProfile): void {
  const user = profileOf(sent);
  noteUser(user.id);
  const known = loadUser();
  const before: UserProfile = (!user.id || known?.id === user.id ? known : null) ?? {};
  saveJson('kestro_user', {
    ...user,
    id: user.id || before.id,
    phone: user.phone || before.phone,
    is_anonymous: user.is_anonymous ?? before.is_anonymous,
  });
}

/** Users who held tokens before consent was recorded count as having agreed. */
export function hasConsent(): boolean {
  if (loadItem('kestro_consent') === '1') return true;
  const { access, refresh } = loadTokens();
  if (!access && !refresh) return false;
  saveItem('kestro_consent', '1');
  return true;
}
