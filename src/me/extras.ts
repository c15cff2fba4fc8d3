import { KestroAuth, loadJson, type UserProfile } from '../net';
import { saveWithCopy } from '../net/own';

/** Profile fields that the service may not store yet. The device keeps a copy. */
type Extras = Pick<UserProfile, 'gender' | 'bio'>;

const keyOf = (user: UserProfile | null) => `kx_profile_x_${user?.id || 'me'}`;

/** The service's values win. The local copy replaces missing and empty ones. */
export function extrasOf(user: UserProfile): Extras {
  const kept = loadJson<Extras>(keyOf(user)) ?? {};
  return { gender: user.gender || kept.gender || '', bio: user.bio || kept.bio || '' };
}

/** Keeps only fields that the service hasn't stored. A copy of the others would restore texts deleted on another device. */
export function keepExtras({ gender = '', bio = '' }: Extras): void {
  const user = KestroAuth.getUser();
  saveWithCopy(keyOf(user), JSON.stringify({ gender: user?.gender ? '' : gender, bio: user?.bio ? '' : bio }));
}

/** Corrects a copy of the earlier version, which kept all fields: a text deleted on another device would return from it. */
export function tidyExtras(): void {
  const user = KestroAuth.getUser();
  const kept = loadJson<Extras>(keyOf(user));
  // Only once: each write also loads the code for the database.
  if ((kept?.gender && user?.gender) || (kept?.bio && user?.bio)) keepExtras(kept);
}
