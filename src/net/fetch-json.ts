import { KestroTimeoutError } from './timeouts';
import { userSignal } from './user-change';

/**
 * A read for outside scripts: tried again after 400 and 800 ms on a server error or a failed connection. Gives the last
 * response; the caller reads its status and body.
 */
export async function fetchJson(url: string, retries = 2, init?: RequestInit): Promise<Response> {
  const signal = userSignal();
  for (let attempt = 0; ; attempt++) {
    try {
      const response = await fetch(url, init);
      if (response.status < 500 || attempt >= retries) return response;
    } catch (error) {
      // No retry after a time-out: the user has waited long enough.
      if (attempt >= retries || init?.signal?.aborted || error instanceof KestroTimeoutError) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, 400 * (attempt + 1)));
    // Never repeat a request of the previous user.
    signal.throwIfAborted();
  }
}

/** A request with its own abort after `ms`; never joined with other reads, so every poll is a real request. */
export async function fetchTimed(url: string, options: RequestInit = {}, ms = 20_000): Promise<Response> {
  const own = new AbortController();
  const timer = setTimeout(() => own.abort(), ms || 20_000);
  try {
    return await fetch(url, { ...options, signal: own.signal });
  } finally {
    clearTimeout(timer);
  }
}
