import { readEnvelope } from './envelope';
import { isWork, KestroTimeoutError, type KestroInit } from './timeouts';
import { beginWork } from './unrepeatable';
import { userSignal, whileUserStays } from './user-change';

// `read` and `send` are the two ways to call the service. Both return the reply's data and reject with a ServiceError for
// anything else, so that a failure is never mistaken for an empty answer.

export class ServiceError extends Error {
  override name = 'ServiceError';

  /** `message` can be shown when `isRefusal`; `status` is 0 without an answer. */
  constructor(
    message: string,
    readonly status: number,
    readonly code?: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }

  /** True when the service itself refused. Other errors (no network, gateway, time-out) may be temporary. */
  get isRefusal(): boolean {
    return this.code !== undefined;
  }
}

export interface AskOptions {
  signal?: AbortSignal;
  /** Limit until the response head; `requestTimeoutMs` has the defaults. */
  timeoutMs?: number;
  /** Number of retries of a read after a server error or a lost connection. */
  retries?: number;
  /** Sends a request of its own in place of sharing one that is under way. */
  anew?: boolean;
}

const PAUSE_MS = 400;

/** Reads data from the service, with retries. */
export async function read<Data extends object>(address: string, { retries = 1, ...options }: AskOptions = {}): Promise<Data> {
  const user = userSignal();
  // Never repeat a request of the previous user.
  const isOver = () => user.aborted || options.signal?.aborted;
  for (let tries = 0; ; ) {
    try {
      return await dataOf<Data>(() => fetch(address, { ...initOf(options), __kestroOnce: true } as KestroInit));
    } catch (error) {
      const { status, cause } = error as ServiceError;
      // At most one retry after a time-out: the user has waited long already.
      const most = cause instanceof KestroTimeoutError ? Math.min(retries, 1) : retries;
      const mayPass = status === 0 || status >= 500;
      if (!mayPass || isWork(address) || ++tries > most || isOver()) throw error;
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS * tries));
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
  const ask = () => fetch(address, { ...initOf(options), method, headers, body: JSON.stringify(body) });
  return dataOf<Data>(ask, true).finally(beginWork());
}

// The request layer shares reads only if they have no signal. The browser's cache lets a read of the same address wait for an
// earlier one, which may hang on a dead connection.
const initOf = ({ anew, signal = anew ? new AbortController().signal : undefined, timeoutMs }: AskOptions): KestroInit => ({
  ...(signal && { signal }),
  ...(anew && { cache: 'no-store' }),
  ...(timeoutMs && { __kestroTimeoutMs: timeoutMs }),
});

async function dataOf<Data extends object>(ask: () => Promise<Response>, isChange?: boolean): Promise<Data> {
  const [response, reply] = await whileUserStays(
    ask().then(async (response) => [response, await readEnvelope<Data>(response, isChange)] as const),
  ).catch((error: unknown) => {
    throw new ServiceError(String(error), 0, undefined, { cause: error });
  });
  // The sign-in endpoints reply without an envelope: data and message are beside `ok`.
  const { ok, data, error, ...flat } = reply;
  if (response.ok && ok) return data ?? (flat as Data);
  const { message } = error ?? (flat as { message?: string });
  const isOwnWord = error ? error.code !== 'BAD_REPLY' : message !== undefined;
  // A truncated reply, or one of a proxy, counts as no answer.
  if (response.ok && !isOwnWord) throw new ServiceError('no reply', 0);
  throw new ServiceError(message ?? `HTTP ${response.status}`, response.status, isOwnWord ? (error?.code ?? '') : undefined);
}
