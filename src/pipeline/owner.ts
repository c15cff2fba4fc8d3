import { dataOwner, loadUser } from '../net';

/** Who owns what is recorded now. A guest's recordings go to the account that the guest signs in to. */
export function recordingOwner(): string | undefined {
  return loadUser()?.is_anonymous ? undefined : dataOwner();
}

/** Whose things are shown and sent now, asked once for a whole list: each answer reads the disk. */
export function ownCheck(): (owner?: string) => boolean {
  const user = recordingOwner();
  return (owner) => !owner || owner === user;
}

/** False for what another person on this phone, or in another tab, has recorded or imported. */
export const isOwn = (owner: string | undefined) => ownCheck()(owner);
