import { emit, latest } from '../core';
import { KestroAuth, type AccountReply, type UserProfile } from '../net';
import { readProfile, updateProfile } from '../net/session/account-calls';

/** Tells a profile that was asked for before a change, and must not undo it. */
const newest = latest();

/** Brings what was changed on another device. Nobody waits for it. */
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
