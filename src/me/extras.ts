import { KestroAuth, loadJson, type UserProfile } from '../net';
import { saveWithCopy } from '../net/own';

/** What the service may not hold of a profile yet; the device keeps it. */
type Extras = Pick<UserProfile, 'gender' | 'bio'>;

const keyOf = (user: UserProfile | null) => `kx_profile_x_${user?.id || 'me'}`;

/** What the service says counts; where it says nothing, or an empty text, it may not hold the field. */
export function extrasOf(user: UserProfile): Extras {
  const kept = loadJson<Extras>(keyOf(user)) ?? {};
  return { gender: user.gender || kept.gender || '', bio: user.bio || kept.bio || '' };
}

/** Keeps what the service hasn't taken over. A copy of the rest would come back here after it was taken out on another device. */
export function keepExtras({ gender = '', bio = '' }: Extras): void {
  const user = KestroAuth.getUser();
  saveWithCopy(keyOf(user), JSON.stringify({ gender: gender === user?.gender ? '' : gender, bio: bio === user?.bio ? '' : bio }));
}
