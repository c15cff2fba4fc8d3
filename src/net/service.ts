import { readEnvelope } from './envelope';
import { fetchJson } from './fetch-json';
import { isWork, type KestroInit } from './timeouts';
import { beginWork } from './unrepeatable';
import { whileUserStays } from './user-change';

// The two ways to ask the service. Both give the reply's data and reject with a ServiceError for anything else, so
// that an empty answer and a failed one are never taken for each other.

export class ServiceError extends Error {
  override name = 'ServiceError';

  /** `message` is fit for the user when the service itself refused; `status` is 0 when no answer came. */
  constructor(
    message: string,
    readonly status: number,
    readonly code?: string,
  ) {
    super(message);
  }

  /** The service's own word. Anything else (no network, a gateway's page, a time-out) may pass by itself. */
  get isRefusal(): boolean {
    return this.code !== undefined;
  }
}

/** A reply that broke off, or is another's: it says nothing. */
class NoReply extends ServiceError {
  constructor() {
    super('no reply', 0);
  }
}

export interface AskOptions {
  signal?: AbortSignal;
  /** Until the reply's head; the request layer has a rule for each address. */
  timeoutMs?: number;
  /** Further tries of a read after a server error or a lost connection, for screens that somebody waits for. */
  retries?: number;
  /** Never takes the answer to an older question, which reads of one address otherwise share. */
  anew?: boolean;
}

export function read<Data extends object>(address: string, { retries = 0, ...options }: AskOptions = {}): Promise<Data> {
  const ask = () => dataOf<Data>(() => fetchJson(address, retries, initOf(options)));
  return ask().catch((error: ServiceError) => {
    if (error instanceof NoReply && !options.signal?.aborted && !isWork(address)) return ask();
    throw error;
  });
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
    throw new ServiceError(String(error), 0);
  });
  // The sign-in endpoints answer without an envelope: data and reason stand beside `ok`.
  const { ok, data, error, ...flat } = reply;
  if (response.ok && ok) return data ?? (flat as Data);
  const { message } = error ?? (flat as { message?: string });
  const isOwnWord = error ? error.code !== 'BAD_REPLY' : message !== undefined;
  if (response.ok && !isOwnWord) throw new NoReply();
  throw new ServiceError(message ?? `HTTP ${response.status}`, response.status, isOwnWord ? (error?.code ?? '') : undefined);
}
