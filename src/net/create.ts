import { perUser } from './per-user';
import { newKey, send, ServiceError, type SendOptions } from './service';

/** Later, whoever asks for the same wants another one. */
const SAME_MS = 10 * 60_000;

/** The keys of what was sent and hasn't been answered. */
const unansweredOf = perUser(() => new Map<string, string>());

/** Has the service make something new. Sent again by an impatient hand, or because its answer was lost, the same is made once. */
export async function create<Data extends object>(address: string, body: object, options?: Omit<SendOptions, 'key'>): Promise<Data> {
  const unanswered = unansweredOf();
  const wish = address + JSON.stringify(body);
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
