import { perUser } from './per-user';
import { newKey, send, type SendOptions } from './service';
import type { ServiceError } from './service-error';

/** The same request after this time is meant as a new one. */
const SAME_MS = 10 * 60_000;

/** Idempotency keys of requests without an answer, by address and body. */
const unansweredOf = perUser(() => new Map<string, string>());

/**
 * Creates something on the service. A repeated request (double tap, lost answer) has the same key, so only one is created. `what`
 * identifies it where the body may differ from the first request's.
 */
export async function create<Data extends object>(
  address: string,
  body: object,
  options?: Omit<SendOptions, 'key'>,
  what = JSON.stringify(body),
): Promise<Data> {
  const unanswered = unansweredOf();
  const wish = address + what;
  const known = unanswered.get(wish);
  const key = known ?? newKey();
  if (!known) {
    unanswered.set(wish, key);
    setTimeout(() => unanswered.get(wish) === key && unanswered.delete(wish), SAME_MS);
  }
  return send<Data>('POST', address, body, { ...options, key }).then(
    (made) => {
      unanswered.delete(wish);
      return made;
    },
    (error: ServiceError) => {
      if (error.isRefusal) unanswered.delete(wish);
      throw error;
    },
  );
}
