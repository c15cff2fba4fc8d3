import { readEnvelope } from './envelope';
import { isWork, KestroTimeoutError, type KestroInit } from './timeouts';
import { beginWork } from './unrepeatable';
import { userSignal, whileUserStays } from './user-change';

// The two ways to ask the service. Both give the reply's data and reject with a ServiceError for anything else, so
// that an empty answer and a failed one are never taken for each other.

export class ServiceError extends Error {
  override name = 'ServiceError';

  /** `message` is fit for the user when the service itself refused; `status` is 0 when no answer came. */
  constructor(
    message: string,
    readonly status: number,
    readonly code?: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }

  /** The service's own word. Anything else (no network, a gateway's page, a time-out) may pass by itself. */
  get isRefusal(): boolean {
    return this.code !== undefined;
  }
}

export interface AskOptions {
  signal?: AbortSignal;
  /** Until the reply's head; the request layer has a rule for each address. */
  timeoutMs?: number;
  /** Further tries of a read after a server error or a lost connection: one, or two for screens that somebody waits for. */
  retries?: number;
  /** Never takes the answer to an older question, which reads of one address otherwise share. */
  anew?: boolean;
}

const PAUSE_MS = 400;

/** The one place that repeats what screens read. */
export async function read<Data extends object>(address: string, { retries = 1, ...options }: AskOptions = {}): Promise<Data> {
  const user = userSignal();
  // The next user never asks for what was this one's.
  const isOver = () => user.aborted || options.signal?.aborted;
  for (let tries = 0; ; ) {
    try {
      return await dataOf<Data>(() => fetch(address, { ...initOf(options), __kestroOnce: true } as KestroInit));
    } catch (error) {
      const { status, cause } = error as ServiceError;
      // Whoever has waited for a silent line is made to wait once more, not again and again.
      const most = cause instanceof KestroTimeoutError ? Math.min(retries, 1) : retries;
      const mayPass = status === 0 || status >= 500;
      if (!mayPass || isWork(address) || ++tries > most || isOver()) throw error;
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS * tries));
      if (isOver()) throw error;
    }
  }
}

export interface SendOptions extends Pick<AskOptions, 'signal' | 'timeoutMs'> {
  /** Names a wish in all its tries, so that the service carries it out once. The browser, too, repeats a request when its connection turns out to be dead. */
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
  return dataOf<Data>(() => fetch(address, { ...initOf(options), method, headers, body: JSON.stringify(body) })).finally(beginWork());
}

// The request layer shares only reads that nobody can give up.
const initOf = ({ anew, signal = anew ? new AbortController().signal : undefined, timeoutMs }: AskOptions): KestroInit => ({
  ...(signal && { signal }),
  ...(timeoutMs && { __kestroTimeoutMs: timeoutMs }),
});

async function dataOf<Data extends object>(ask: () => Promise<Response>): Promise<Data> {
  const [response, reply] = await whileUserStays(ask().then(async (response) => [response, await readEnvelope<Data>(response)] as const)).catch((error: unknown) => {
    throw new ServiceError(String(error), 0, undefined, { cause: error });
  });
  // The sign-in endpoints answer without an envelope: data and reason stand beside `ok`.
  const { ok, data, error, ...flat } = reply;
  if (response.ok && ok) return data ?? (flat as Data);
  const { message } = error ?? (flat as { message?: string });
  const isOwnWord = error ? error.code !== 'BAD_REPLY' : message !== undefined;
  // One that broke off, or is another's, says nothing.
  if (response.ok && !isOwnWord) throw new ServiceError('no reply', 0);
  throw new ServiceError(message ?? `HTTP ${response.status}`, response.status, isOwnWord ? (error?.code ?? '') : undefined);
}
