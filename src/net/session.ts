import { withApiBase } from './api-base';
import { boundedOriginalFetch } from './bounded-fetch';
import { whenReloadIsSafe } from './reload';
import { API_PREFIX } from './settings';
import { write } from './storage';
import { clearTokens, loadTokens, nowSec, saveTokens, type AuthReply, type TokenSet } from './tokens';

const EARLY_REFRESH_SEC = 300;

let inFlightRefresh: Promise<AuthReply> | null = null;

/**
 * Renews the token pair. The service takes a refresh token presented twice for a theft and ends every session, so
 * the whole page shares one refresh.
 */
export function refreshAccess(): Promise<AuthReply> {
  inFlightRefresh ??= refreshOnce().finally(() => (inFlightRefresh = null));
  return inFlightRefresh;
}

async function refreshOnce(): Promise<AuthReply> {
  const sent = loadTokens().refresh;
  if (!sent) throw new Error('no refresh token');
  const response = await boundedOriginalFetch(withApiBase(`${API_PREFIX}auth/refresh`), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    credentials: 'include',
    body: JSON.stringify({ refresh_token: sent }),
  });
  // A logout or a new sign-in while the request was under way: the reply belongs to a session that is over.
  const stillCurrent = () => loadTokens().refresh === sent;
  if (response.status === 401) {
    if (stillCurrent()) expireSession();
    throw new Error('refresh token expired');
  }
  if (!response.ok) throw new Error(`refresh HTTP ${response.status}`);
  const reply = (await response.json()) as AuthReply;
  if (!stillCurrent()) throw new Error('session changed');
  saveTokens(reply);
  return reply;
}

let onTokensReady: (tokens: TokenSet) => void = () => undefined;

/** Called with the tokens of every request that goes out on a valid access token. */
export function whenTokensAreReady(handler: (tokens: TokenSet) => void): void {
  onTokensReady = handler;
}

/** Waits until a request may go out; fails only when a refresh that it needed fails. */
export async function ensureFreshToken(): Promise<TokenSet> {
  const tokens = loadTokens();
  const left = tokens.access && tokens.access_exp ? tokens.access_exp - nowSec() : 0;
  if (left < 10) {
    if (tokens.refresh && tokens.refresh_exp - nowSec() > 30) await refreshAccess();
    return loadTokens();
  }
  if (left < EARLY_REFRESH_SEC && tokens.refresh) refreshAccess().catch(() => undefined);
  onTokensReady(tokens);
  return tokens;
}

/** Ends a session that the service refuses to renew. Audio that exists only in the page delays the reload. */
export function expireSession(): void {
  clearTokens();
  write('kestro_auth_expired', '1');
  window.dispatchEvent(new Event('kestro-auth-expired'));
  whenReloadIsSafe(() => {
    document.documentElement.classList.add('kx-preauth');
    location.reload();
  });
}
