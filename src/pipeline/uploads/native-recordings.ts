import { loadJson, newKey, within } from '../../net';
import { saveWithCopy } from '../../net/own';
import { fileAddress, injected, type NativeRecordingInfo, type RecoverableSession } from '../../shell';
import { ownCheck, recordingOwner } from '../owner';

// What the shell doesn't know of its latest recordings: the upload key, so that one sent again doesn't arrive twice,
// whose it is, and the marks. It stays after the upload: the app may be killed before the shell has noted that, and then
// offers the recording again.

interface NativeNote {
  clientRef: string;
  /** Absent for a guest. */
  owner?: string;
  marks?: readonly number[];
}

const KEY = 'kx_native_recordings';
const KEPT = 200;

interface Notes {
  [nativeId: string]: NativeNote;
}

const store = (all: Notes) => saveWithCopy(KEY, JSON.stringify(all));
const notes = () => loadJson<Notes>(KEY) ?? {};

export const nativeNote = (id: string): NativeNote | undefined => notes()[id];

/** The notes were lost with the page's storage: only its user can tell whose it is. */
export const isOwnerless = (id: string) => !notes()[id];

/** Who is signed in says that it is theirs. */
export function claimNative(id: string): void {
  if (isOwnerless(id)) noteNative(id, noteOfOwn());
}

const noteOfOwn = (): NativeNote => ({ clientRef: newKey(), owner: recordingOwner() });

/** The one that was begun last. */
export const latestNative = () => Object.keys(notes()).at(-1);

export function noteNative(id: string, note: NativeNote): void {
  store({ ...notes(), [id]: note });
}

/** However old, what the shell still has keeps its note: it would be nobody's otherwise. */
function dropOldNotes(listed: RecoverableSession[]): void {
  const all = Object.entries(notes());
  const ids = new Set(listed.map(({ id }) => id));
  const kept = all.filter(([id], place) => ids.has(id) || place >= all.length - KEPT);
  if (kept.length < all.length) store(Object.fromEntries(kept));
}

/** Where the page can load the sound, as far as the shell tells. */
export function soundAddress({ uri, path }: NativeRecordingInfo): string | undefined {
  const address = uri || (path && `file://${path}`);
  return address ? fileAddress(address) : undefined;
}

const ANSWER_MS = 5000;

/** All that the shell keeps, whoever has recorded it; nothing until it says something. Rejects without an answer. */
async function askForAll(ms = ANSWER_MS): Promise<RecoverableSession[] | undefined> {
  const answer = await within(ms, Promise.resolve(injected()?.listRecoverable?.()));
  return answer?.items?.filter((item) => item?.id);
}

/** What the shell keeps and nobody else has recorded: unfinished, or not yet uploaded. Rejects without an answer. */
export async function listedRecordings(ms?: number): Promise<RecoverableSession[]> {
  const items = await askForAll(ms);
  // Of an earlier version, which made no notes. Until the shell has said something, nothing is known of them.
  if (items && loadJson(KEY) === null) store(Object.fromEntries(items.map(({ id }) => [id, noteOfOwn()])));
  if (items) dropOldNotes(items);
  const [known, isMine] = [notes(), ownCheck()];
  return (items ?? []).filter(({ id }) => isMine(known[id]?.owner));
}

/** As far as the shell tells. */
export const recoverableRecordings = () => listedRecordings().catch((): RecoverableSession[] => []);

/** Has the shell delete its copy of a recording; false when it hasn't. */
export async function discardNative(id: string): Promise<boolean> {
  const asked = injected()?.discardRecording?.(id);
  return asked !== undefined && within(ANSWER_MS, asked).then(() => true, () => false);
}

/** They have deleted their account. */
export async function discardNativeOf(user: string): Promise<void> {
  for (const { id } of (await askForAll()) ?? []) if (nativeNote(id)?.owner === user) await discardNative(id);
}
