import { dataOwner } from './user-change';

/** Something that the page holds of its user: `begin` makes it anew for the next one, and for one who is back. */
export function perUser<Held>(begin: () => Held): () => Held {
  let held: Held;
  let owner: string | undefined | null = null;
  return () => {
    const user = dataOwner();
    if (owner !== user) held = begin();
    owner = user;
    return held;
  };
}
