import { newKey } from '../../net';
import { own } from '../../net/own';

// Stored requests that the service hasn't answered. Sent again under the same key, also after a reload, a request is carried
// out once. Each one is an entry of its own, so that no tab overwrites those of another.

interface Unanswered {
  about: string;
  wish: string;
  key: string;
  toldAt: number;
  /** Shown in place of the wish. */
  label?: string;
}

/** Older requests are dropped. */
const KEPT_MS = 7 * 86_400_000;

const PREFIX = 'kx_unanswered ';
const nameOf = (about: string, wish: string) => `${PREFIX}${about}\n${wish}`;
const ageOf = ({ toldAt }: Unanswered) => Math.abs(Date.now() - toldAt);
const drop = ({ about, wish }: Unanswered) => own.set(nameOf(about, wish));

const all = () => own.names(PREFIX).flatMap((name) => own.get<Unanswered>(name) ?? []);

export const unanswered = {
  /** The requests about something, the latest last. */
  of: (about: string): Unanswered[] =>
    all().filter((one) => one.about === about).sort((one, other) => one.toldAt - other.toldAt),

  /** Stores a request that is being sent. Returns the key to send it under: `key`, or else that of an earlier try. */
  add(about: string, wish: string, { key, label }: Partial<Unanswered> = {}): string {
    all().filter((one) => ageOf(one) > KEPT_MS).forEach(drop);
    const name = nameOf(about, wish);
    const one: Unanswered = { about, wish, key: key ?? own.get<Unanswered>(name)?.key ?? newKey(), toldAt: Date.now(), label };
    own.set(name, one);
    return one.key;
  },

  /** Removes an answered request; without a wish, all requests about the same thing. */
  forget: (about: string, wish?: string): void =>
    unanswered.of(about).filter((one) => wish === undefined || one.wish === wish).forEach(drop),
};
