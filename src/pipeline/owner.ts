import { dataOwner, loadItem, loadUser, saveJson } from '../net';

// A recording, import or card file belongs to the user who started it.

/** The notes about the owners of files that the shell and the card keep: neither knows users. */
const NOTES = ['kx_native_recordings', 'kx_native_imports', 'kx_pen_owner_v1'];

/** The owner of a file without a note. Such a file is never uploaded without asking. */
export const UNKNOWN = 'unknown';

/**
 * Marks the notes as lost. A web view may lose its storage, session and notes alike, while the shell keeps its files: empty
 * notes mean that their owners are unknown. Missing notes with a signed-in user mean an update from an earlier version, and
 * all files are that user's.
 */
export function beginNotes(): void {
  if (!dataOwner()) for (const key of NOTES) if (loadItem(key) === null) saveJson(key, {});
}

/** The owner of new recordings. Undefined for a guest, whose recordings go to the account that the guest signs in to. */
export function recordingOwner(): string | undefined {
  return loadUser()?.is_anonymous ? undefined : dataOwner();
}

/** The check of `isOwn` for a whole list: the storage is read only once. */
export function ownCheck(): (owner?: string) => boolean {
  const user = recordingOwner();
  return (owner) => !owner || owner === user;
}

/** False for a recording or import of another user of this phone. */
export const isOwn = (owner: string | undefined) => ownCheck()(owner);
