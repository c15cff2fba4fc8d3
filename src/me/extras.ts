import { KestroAuth, loadJson, saveJson, type UserProfile } from '../net';

/** What the service may not hold of a profile yet; the device keeps a copy. */
type Extras = Pick<UserProfile, 'gender' | 'bio'>;

const keyOf = (user: UserProfile | null) => `kx_profile_x_${user?.id || 'me'}`;

/** What the service says counts: a text that was taken out on another device stays out. */
export function extrasOf(user: UserProfile): Extras {
  const kept = loadJson<Extras>(keyOf(user)) ?? {};
  return { gender: user.gender ?? kept.gender ?? '', bio: user.bio ?? kept.bio ?? '' };
}

export function keepExtras(extras: Extras): void {
  saveJson(keyOf(KestroAuth.getUser()), extras);
}
