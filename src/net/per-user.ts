import { dataOwner } from './user-change';

/** A value held in memory for the current user. `begin` creates it again after each change of user. */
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
