import { newKey } from '../../net';
import { own } from '../../net/own';

// What the service was told to do and hasn't answered, also when the page is killed meanwhile: told once more, under
// the same key, it is carried out once. Each wish is stored by itself, so that no tab overwrites another's.

interface Told {
  about: string;
  wish: string;
  key: string;
  toldAt: number;
  /** What the user sees in place of the wish. */
  label?: string;
}

/** Nobody comes back to it later. */
const KEPT_MS = 7 * 86_400_000;

const PLACE = 'kx_unanswered ';
const placeOf = (about: string, wish: string) => `${PLACE}${about}\n${wish}`;
const ageOf = ({ toldAt }: Told) => Math.abs(Date.now() - toldAt);
const drop = ({ about, wish }: Told) => own.set(placeOf(about, wish));

const all = () => own.names(PLACE).flatMap((place) => own.get<Told>(place) ?? []);

export const unanswered = {
  /** The wishes about something, the latest last. */
  of: (about: string): Told[] => all().filter((told) => told.about === about).sort((one, other) => one.toldAt - other.toldAt),

  /** It is told now. Gives the key to tell it under: `key`, else the one that it had before. */
  tell(about: string, wish: string, { key, label }: Partial<Told> = {}): string {
    all().filter((told) => ageOf(told) > KEPT_MS).forEach(drop);
    const place = placeOf(about, wish);
    const told: Told = { about, wish, key: key ?? own.get<Told>(place)?.key ?? newKey(), toldAt: Date.now(), label };
    own.set(place, told);
    return told.key;
  },

  /** It is answered. Without a wish, all about the same are. */
  forget: (about: string, wish?: string): void => unanswered.of(about).filter((told) => wish === undefined || told.wish === wish).forEach(drop),
};
