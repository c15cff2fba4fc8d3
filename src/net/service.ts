import { withoutNulls } from '../shell/without-nulls';
import { absoluteApi } from './api-base';
import { dataOf } from './envelope';
import { rateCooldownMs } from './request';
import { ServiceError } from './service-error';
import { isWork, KestroTimeoutError, type KestroInit } from './timeouts';
import { beginWork } from './unrepeatable';
import { userSignal, whileUserStays } from './user-change';

// `read` and `send` are the two ways to call the service. Both return the reply's data and reject with a ServiceError for
// anything else, so that a failure is never mistaken for an empty answer.

export interface AskOptions {
  signal?: AbortSignal;
  /** Limit until the response head; `requestTimeoutMs` has the defaults. */
  timeoutMs?: number;
  /** Number of retries of a read after a server error, a lost connection or a rate limit. */
  retries?: number;
  /** Sends a request of its own in place of sharing one that is under way. */
  anew?: boolean;
  /** Keeps null fields, which are empty; a missing one may have been left out. */
  withNulls?: boolean;
}

const PAUSE_MS = 400;

/** Reads data from the service, with retries. */
export async function read<Data extends object>(
  address: string,
  { retries = 1, withNulls, ...options }: AskOptions = {},
): Promise<Data> {
  const user = userSignal();
  // Never repeat a request of the previous user.
  const isOver = () => user.aborted || options.signal?.aborted;
  for (let tries = 0; ; ) {
    try {
      const data = await replyTo<Data>(address, { ...initOf(options), __kestroOnce: true });
      return withNulls ? data : withoutNulls(data);
    } catch (error) {
      const { status, cause } = error as ServiceError;
      // At most one retry after a time-out: the user has waited long already.
      const most = cause instanceof KestroTimeoutError ? Math.min(retries, 1) : retries;
      const mayPass = status === 0 || status === 429 || status >= 500;
      if (!mayPass || isWork(address) || ++tries > most || isOver()) throw error;
      await new Promise((resolve) => setTimeout(resolve, rateCooldownMs() + PAUSE_MS * tries));
      if (isOver()) throw error;
    }
  }
}

export interface SendOptions extends Pick<AskOptions, 'signal' | 'timeoutMs'> {
  /**
   * Idempotency key: the same in each try, so that the service acts once. Browsers also repeat requests by themselves on a
   * dead connection.
   */
  key?: string;
}

export const newKey = (): string => crypto.randomUUID?.() ?? `cr_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 10)}`;

export function send<Data extends object>(
  method: 'POST' | 'PATCH' | 'PUT' | 'DELETE',
  address: string,
  body: object = {},
  { key = newKey(), ...options }: SendOptions = {},
): Promise<Data> {
  const headers = { 'Content-Type': 'application/json', 'Idempotency-Key': key };
  const init = { ...initOf(options), method, headers, body: JSON.stringify(body) };
  return replyTo<Data>(address, init, true).then(withoutNulls).finally(beginWork());
}

// The request layer shares reads only if they have no signal.
const initOf = ({ anew, signal = anew ? new AbortController().signal : undefined, timeoutMs }: AskOptions): KestroInit => ({
  ...(signal && { signal }),
  ...(timeoutMs && { __kestroTimeoutMs: timeoutMs }),
});

/** Addresses that are being requested through the browser's cache. Others would wait there for the first one, which may hang. */
const inCache = new Set<string>();

async function replyTo<Data extends object>(address: string, init: KestroInit, isChange?: boolean): Promise<Data> {
  // The cache may return old data, and lets tabs wait for each other. Only pages from another origin, such as a native shell's,
  // use it: without it, Chromium sends a preflight request before each of theirs.
  const usesCache = absoluteApi(address).origin !== location.origin && !inCache.has(address);
  if (usesCache) inCache.add(address);
  else init.cache = 'no-store';
  const response = fetch(address, init)
    .then(async (response) => [response.status, await response.text()] as const)
    .finally(() => usesCache && inCache.delete(address));
  const [status, body] = await whileUserStays(response).catch((error: unknown) => {
    throw new ServiceError(String(error), 0, undefined, { cause: error });
  });
  return dataOf<Data>(status, body, isChange);
}
