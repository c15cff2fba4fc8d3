import { emit, latest } from '../core';
import { KestroAuth, type AccountReply, type UserProfile } from '../net';
import { readProfile, updateProfile } from '../net/session/account-calls';

/** Identifies the newest request. A reply to an older one must not undo a change. */
const newest = latest();

/** Reads changes from other devices, in the background. */
export async function refreshProfile(signal?: AbortSignal): Promise<void> {
  const isNewest = newest.begin();
  const user = await readProfile(signal).catch(() => undefined);
  if (!user || !isNewest() || user.id !== KestroAuth.getUser()?.id) return;
  KestroAuth._setUser(user);
  emit('profile-changed');
}

export function changeProfile(patch: Partial<UserProfile>): Promise<AccountReply> {
  newest.begin();
  return updateProfile(patch);
}
