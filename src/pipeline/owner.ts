import { dataOwner, loadItem, loadUser, saveJson } from '../net';

// Who orders a recording, an import or a card's file owns it.

/** Where it is noted whose the things are that only the shell and the card keep. */
const NOTES = ['kx_native_recordings', 'kx_native_imports', 'kx_pen_owner_v1'];

/** Stands for the owner of what nobody has noted. It goes to nobody's account unasked. */
export const UNKNOWN = 'unknown';

/**
 * A web view may lose its storage, and with it the notes, while the shell keeps its files. Nobody is signed in then: notes
 * that begin empty say that nothing is known. With a user but without notes, the page was an earlier version, and all is theirs.
 */
export function beginNotes(): void {
  if (!dataOwner()) for (const key of NOTES) if (loadItem(key) === null) saveJson(key, {});
}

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
