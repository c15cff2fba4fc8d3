import { unlessStill } from './idle-read';
import { isWork, KestroTimeoutError, requestMethod, requestTimeoutMs, requestUrl, type Input, type KestroInit } from './timeouts';

/** The platform's request function as it was before the request layer took its place. */
const originalFetch: typeof fetch = window.fetch.bind(window);

/** Abort reason of a read whose connection belonged to the previous network. */
const NETWORK_IS_BACK = new TypeError('network');

/** Sends one request with a time limit for the response head. The body has no total limit; it fails only when it stalls. */
export async function boundedOriginalFetch(input: Input, init: KestroInit = {}, endsOnReturn = false): Promise<Response> {
  const { __kestroTimeoutMs: _, __kestroPauseMs, __kestroOnce: __, ...rest } = init;
  const limit = requestTimeoutMs(input, init);
  const outer = callerSignal(input, init);
  const own = new AbortController();
  const follow = () => own.abort(outer?.reason);
  if (outer?.aborted) follow();
  outer?.addEventListener('abort', follow);
  const renew = () => own.abort(NETWORK_IS_BACK);
  if (endsOnReturn) addEventListener('online', renew);
  const timer = setTimeout(() => own.abort(new KestroTimeoutError(limit)), limit);
  try {
    return unlessStill(await originalFetch(input, { ...rest, signal: own.signal }), __kestroPauseMs);
  } catch (error) {
    // Older web views throw the same AbortError for every abort: the signal's reason tells a time-out from the caller's abort.
    throw own.signal.aborted ? own.signal.reason : error;
  } finally {
    clearTimeout(timer);
    removeEventListener('online', renew);
    outer?.removeEventListener('abort', follow);
  }
}

const RETRY_DELAY_MS = 120;

/** Repeats a read each time the network returns, because its old connection may hang. */
async function readThrough(input: Input, init: KestroInit): Promise<Response> {
  for (;;) {
    try {
      return await boundedOriginalFetch(input, init, true);
    } catch (error) {
      if (error !== NETWORK_IS_BACK) throw error;
    }
  }
}

/** Reads are repeated once after a gateway error or a failure, unless their caller repeats them. Everything else has one try. */
export async function fetchWithRetry(input: Input, init: KestroInit = {}): Promise<Response> {
  if (!['GET', 'HEAD', 'OPTIONS'].includes(requestMethod(input, init)) || isWork(requestUrl(input)))
    return boundedOriginalFetch(input, init);
  if (init.__kestroOnce) return readThrough(input, init);
  try {
    const response = await readThrough(input, init);
    if (![502, 503, 504].includes(response.status)) return response;
  } catch (error) {
    if (callerSignal(input, init)?.aborted) throw error;
  }
  await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS));
  return readThrough(input, init);
}

function callerSignal(input: Input, init: RequestInit): AbortSignal | null {
  return init.signal ?? (input instanceof Request ? input.signal : null);
}
