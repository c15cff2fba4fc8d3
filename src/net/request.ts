import { isKestroApi, withApiBase } from './api-base';
import { fetchWithRetry } from './bounded-fetch';
import type { ApiEnvelope } from './envelope';
import { ensureFreshToken, refreshAccess } from './session/renewal';
import { API_PREFIX, APP_KEY } from './settings';
import { requestMethod, requestUrl, type Input, type KestroInit } from './timeouts';
import { loadTokens } from './session/tokens';
import { dataOwner } from './user-change';

/** Replaces `window.fetch`: adds origin, key and token to requests for the API. */
export async function patchedFetch(input: Input, init: KestroInit = {}): Promise<Response> {
  const target = addressed(input);
  const url = requestUrl(target);
  if (!isKestroApi(url)) return fetchWithRetry(target, init);
  if (isAuthEndpoint(url)) return fetchWithRetry(target, withAppKey(target, init));
  if (requestMethod(target, init) === 'GET') {
    if (rateCooldownMs() > 0) return rateLimitedResponse();
    if (!(target instanceof Request) && !init.signal)
      return coalesceGet(`${loadTokens().access} ${url}`, () => sendKestroApi(target, init));
    return sendKestroApi(target, init);
  }
  return sendKestroApi(target, init).finally(endChange);
}

function addressed(input: Input): Input {
  if (input instanceof Request) {
    const { pathname, search, origin } = new URL(input.url);
    const moved = origin === location.origin ? withApiBase(pathname + search) : input.url;
    return moved.startsWith('/') || moved === input.url ? input : new Request(moved, input);
  }
  return withApiBase(String(input));
}

export function isAuthEndpoint(url: string): boolean {
  return ['auth/anon', 'auth/refresh', 'auth/sms/send', 'auth/sms/verify'].some((path) => url.includes(API_PREFIX + path));
}

async function sendKestroApi(input: Input, init: KestroInit): Promise<Response> {
  const user = dataOwner();
  // Another tab may sign in another user during a long upload, which must not be sent with that user's token.
  const accessOf = () => (dataOwner() === user ? loadTokens().access : null);
  await ensureFreshToken();
  const keyed = withAppKey(input, init);
  const sent = accessOf();
  if (sent && !keyed.headers.has('Authorization')) keyed.headers.set('Authorization', `Bearer ${sent}`);
  // The body of a `Request` can be read once: the retry after a 401 needs a clone.
  const again = input instanceof Request ? input.clone() : input;
  const response = await fetchWithRetry(input, keyed);
  if (response.status === 429) noteRateLimited(response);
  if (response.status !== 401) return response;
  try {
    // Another request may have renewed the tokens already.
    if (loadTokens().access === sent) await refreshAccess();
    const renewed = accessOf();
    if (!renewed) return response;
    keyed.headers.set('Authorization', `Bearer ${renewed}`);
    return await fetchWithRetry(again, keyed);
  } catch {
    return response;
  }
}

function withAppKey(input: Input, init: KestroInit): KestroInit & { headers: Headers } {
  const headers = new Headers(init.headers ?? (input instanceof Request ? input.headers : undefined));
  if (!headers.get('X-App-Key')) headers.set('X-App-Key', APP_KEY);
  return { ...init, headers };
}

// Simultaneous reads of one address share one request. The key has the access token, so users never share one.
const inflightGets = new Map<string, Promise<Response>>();

/** Call it at the end of each change. Reads begun before it may return the old state: later reads must not share them. */
export const endChange = () => inflightGets.clear();

async function coalesceGet(key: string, run: () => Promise<Response>): Promise<Response> {
  let shared = inflightGets.get(key);
  if (!shared) {
    const own = run().finally(() => inflightGets.get(key) === own && inflightGets.delete(key));
    inflightGets.set(key, (shared = own));
  }
  return (await shared).clone();
}

let rateCooldownUntil = 0;

/** The time until reads are allowed again; 0 without a rate limit. */
export const rateCooldownMs = () => Math.max(0, rateCooldownUntil - performance.now());

export const RATE_MESSAGE = '操作过于频繁，请稍后再试';

let showRateMessage: (message: string) => void = () => undefined;

/** Registers the function that shows rate-limit messages. */
export function whenRateLimited(show: (message: string) => void): void {
  showRateMessage = show;
}

function noteRateLimited(response: Response): void {
  const wait = Number(response.headers.get('Retry-After')) || 5;
  rateCooldownUntil = performance.now() + Math.min(20, Math.max(1, wait)) * 1000;
  response.clone().json().then(
    (body: { error?: { message?: string } } | null) => showRateMessage(body?.error?.message || RATE_MESSAGE),
    () => undefined,
  );
}

function rateLimitedResponse(): Response {
  const error = { code: 'QUOTA_RATE_LIMITED', message: RATE_MESSAGE, retryable: true };
  const body: ApiEnvelope = { ok: false, error };
  return new Response(JSON.stringify(body), { status: 429, headers: { 'Content-Type': 'application/json' } });
}
