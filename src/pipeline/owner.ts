import { dataOwner, isFirstUser, loadUser } from '../net';

// A recording, import or card file belongs to the user who started it.

/**
 * The owner of a file that the shell or the card has kept while the web view has lost the page's note about it. Such a file is
 * never uploaded without asking.
 */
export const UNKNOWN = 'unknown';

/** The owner of new recordings. Undefined for a guest, whose recordings go to the account that the guest signs in to. */
export function recordingOwner(): string | undefined {
  return loadUser()?.is_anonymous ? undefined : dataOwner();
}

/** The owner of a file without a note. */
export const unnotedOwner = () => (isFirstUser() ? recordingOwner() : UNKNOWN);

/** The check of `isOwn` for a whole list: the storage is read only once. */
export function ownCheck(): (owner?: string) => boolean {
  const user = recordingOwner();
  return (owner) => !owner || owner === user;
}

/** False for a recording or import of another user of this phone. */
export const isOwn = (owner: string | undefined) => ownCheck()(owner);
