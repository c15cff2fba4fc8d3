import { withApiBase } from '../api-base';
import { boundedOriginalFetch } from '../bounded-fetch';
import { dataOf } from '../envelope';
import { fetchAhead } from '../fetch-ahead';
import { withLock } from '../lock';
import { holdReload, reloadWhenSafe, whenReloadIsSafe } from '../reload';
import { API_PREFIX } from '../settings';
import { loadItem, saveItem } from '../storage';
import { keepDataFor } from '../user-change';
import { whenRestored } from './restored';
import {
  clearTokens,
  EARLY_REFRESH_SEC,
  loadTokens,
  loadUser,
  nowSec,
  saveTokens,
  saveUser,
  type AuthReply,
  type TokenSet,
  type UserProfile,
} from './tokens';

/** "1" when the device has been reported. */
export const DEVICE_REPORTED = 'kestro_device_info_v2';

let inFlightRefresh: Promise<void> | null = null;

/**
 * Renews the token pair. A refresh token that is used twice counts as stolen, and the service ends all sessions: so the
 * page shares one renewal, and open tabs take turns.
 */
export function refreshAccess(): Promise<void> {
  if (!inFlightRefresh) {
    const seen = loadTokens().refresh;
    const started = performance.now();
    // The old pair is used up: a reload before the reply is stored would sign the user out.
    const allowReload = holdReload('session is renewed');
    inFlightRefresh = inTurn(() => whenRestored().then(() => refreshOnce(seen))).finally(() => {
      allowReload();
      inFlightRefresh = null;
    });
    inFlightRefresh.catch((error: unknown) => repeatSoon(seen, started, error instanceof Refused));
  }
  return inFlightRefresh;
}

/** The service has replied without tokens, so that the used one is most likely still valid. */
class Refused extends Error {}

const AGAIN_MS = 10_000;
/** From one start to the next, after a minute of refusals: a gateway may refuse what the service has carried out. */
const REFUSED_AGAIN_MS = 40_000;
let again: ReturnType<typeof setTimeout> | undefined;
/** The refresh token of the last failed renewal, and since when the service has only refused it. */
let failed: string | null;
let refusedSince: number;

/**
 * Repeats a failed renewal: its reply may be lost, and the service accepts the used token only for another minute. The old
 * access token may still seem valid, because this device's clock is behind.
 */
function repeatSoon(used: string | null, started: number, isRefused: boolean): void {
  if (!isRefused || failed !== used) refusedSince = started;
  failed = used;
  const next = started - refusedSince < 60_000 ? 0 : started + REFUSED_AGAIN_MS;
  clearTimeout(again);
  again = setTimeout(() => {
    // Another tab may have renewed the session, and the user may have signed out.
    if (used && loadTokens().refresh === used) refreshAccess().catch(() => undefined);
  }, Math.max(AGAIN_MS, next - performance.now()));
}

/** Delay until another tab sees a change of localStorage. */
const STORAGE_LAG_MS = 200;

function inTurn(step: () => Promise<void>): Promise<void> {
  return new Promise((resolve, reject) => {
    withLock('kestro-refresh', async () => {
      await step().then(resolve, reject);
      await new Promise((next) => setTimeout(next, STORAGE_LAG_MS));
    }).catch(reject);
  });
}

async function askForPair(refresh: string, timeoutMs?: number): Promise<{ status: number; pair?: AuthReply }> {
  const response = await boundedOriginalFetch(withApiBase(`${API_PREFIX}auth/refresh`), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    credentials: 'include',
    body: JSON.stringify({ refresh_token: refresh }),
    __kestroTimeoutMs: timeoutMs,
  });
  const { ok, status } = response;
  return { status, pair: ok ? dataOf<AuthReply>(status, await response.text()) : undefined };
}

async function refreshOnce(seen: string | null): Promise<void> {
  const sent = loadTokens().refresh;
  if (!sent) throw new Error('no refresh token');
  if (sent !== seen) return;
  const { status, pair } = await askForPair(sent);
  const stored = loadTokens();
  if (stored.refresh !== sent) {
    // The user has signed out or in during the renewal: drop the reply.
    if (stored.access) return;
    throw new Error('session ended');
  }
  if (status === 401) {
    expireSession();
    throw new Error('refresh token expired');
  }
  // With 504, a gateway has given up waiting: the service may still renew the session.
  if (!pair) throw new (status === 504 ? Error : Refused)(`refresh HTTP ${status}`);
  saveTokens(pair);
}

/** Resolves when the access token is valid; rejects only when a renewal that was needed fails. */
export async function ensureFreshToken(): Promise<TokenSet> {
  const tokens = loadTokens();
  const left = tokens.access && tokens.access_exp ? tokens.access_exp - nowSec() : 0;
  if (left < 10) {
    if (tokens.refresh && tokens.refresh_exp - nowSec() > 30) await refreshAccess();
    return loadTokens();
  }
  if (left < EARLY_REFRESH_SEC && tokens.refresh) refreshAccess().catch(() => undefined);
  if (loadItem(DEVICE_REPORTED) !== '1')
    void fetchAhead(() => import('./device-report')).then((report) => report?.syncDeviceInfoOnce(tokens));
  return tokens;
}

/** After this time at the sign-in form, the user is about to sign in. */
const RETURN_MS = 5000;

/**
 * Tries to renew a session that has expired by this device's clock, which may be wrong. The stored tokens are removed first:
 * requests with them would be refused, and would reload the page during the next sign-in.
 */
export async function settleSpentSession(): Promise<void> {
  const { access, access_exp, refresh, refresh_exp } = loadTokens();
  // Without stored tokens there is nothing to remove; removing them would also empty the shell's backup, from which the session may return.
  if (!access && !refresh) return;
  if (Math.max(access_exp, refresh_exp) > nowSec()) return;
  const user = forgetSession();
  if (!refresh || !user) return;
  const { pair } = await askForPair(refresh, RETURN_MS);
  if (!pair?.access || loadTokens().access) return;
  saveUser(user);
  saveTokens(pair);
  reloadWhenSafe();
}

/** Removes the tokens and returns their user, who usually signs in again. */
function forgetSession(): UserProfile | null {
  const user = loadUser();
  keepDataFor(user?.id);
  clearTokens();
  return user;
}

/** Ends a session that the service refuses to renew, and reloads the page as soon as that loses no data. */
function expireSession(): void {
  forgetSession();
  saveItem('kestro_auth_expired', '1');
  window.dispatchEvent(new Event('kestro-auth-expired'));
  whenReloadIsSafe(() => {
    // The user may have signed in again.
    if (loadTokens().access) return;
    document.documentElement.classList.add('kx-preauth');
    location.reload();
  });
}
