import { identified, isFirstUser, loadJson, newKey, within } from '../../net';
import { saveWithCopy } from '../../net/own';
import { fileAddress, injected, type NativeRecordingInfo, type RecoverableSession } from '../../shell';
import { ownCheck, recordingOwner } from '../owner';

// The page's notes about the shell's recordings: the upload key, which prevents a double upload, the owner, the marks and the
// live text. A note stays after the upload: a killed app may not have told the shell of it, which then lists the recording again.

interface NativeNote {
  clientRef: string;
  /** Absent for a guest. */
  owner?: string;
  marks?: readonly number[];
  /** The live captions. Absent once the recording is done: the notes of many recordings would fill the storage. */
  liveText?: string;
  /** Absent while the recording runs, and when its page was killed. */
  hasEnded?: boolean;
  /** The user has stopped it instead of taking it over: only they can upload it. */
  isLeft?: true;
  /** The service has the recording, or it was deleted. */
  isDone?: true;
}

const KEY = 'kx_native_recordings';
const MAX_NOTES = 200;

interface Notes {
  [nativeId: string]: NativeNote;
}

const store = (all: Notes) => saveWithCopy(KEY, JSON.stringify(all));
export const notes = () => loadJson<Notes>(KEY) ?? {};

export const nativeNote = (id: string): NativeNote | undefined => notes()[id];

/** The recording's note was lost with the page's storage: only the user knows the owner. */
export const isOwnerless = (id: string) => !nativeNote(id) && !isFirstUser();

/** Notes the owner of an ended recording that has no note: the present user, or that of a session. */
export function claimNative(id: string, { owner }: Pick<NativeNote, 'owner'> = { owner: recordingOwner() }): void {
  if (!nativeNote(id)) noteNative(id, { clientRef: newKey(), owner, hasEnded: true });
}

export function noteNative(id: string, note: NativeNote): void {
  store({ ...notes(), [id]: note });
}

/** For a recording that the service has, or that was deleted. */
export function closeNote(id: string): void {
  const note = nativeNote(id);
  if (note && !note.isDone) noteNative(id, { ...note, liveText: undefined, isDone: true });
}

/** Drops the oldest notes, but none of a recording that the shell still has: its owner would be unknown. */
function dropOldNotes(listed: RecoverableSession[]): void {
  const all = Object.entries(notes());
  const ids = new Set(listed.map(({ id }) => id));
  const kept = all.filter(([id], place) => ids.has(id) || place >= all.length - MAX_NOTES);
  if (kept.length < all.length) store(Object.fromEntries(kept));
}

/** The address under which the page can load the sound, when the shell tells one. */
export function soundAddress({ uri, path }: NativeRecordingInfo): string | undefined {
  const address = uri || (path && `file://${path}`);
  return address ? fileAddress(address) : undefined;
}

const ANSWER_MS = 5000;

/** All of the shell's recordings, of any user; undefined for an empty answer or a refusal. Rejects without an answer. */
export async function listAll(ms = ANSWER_MS): Promise<RecoverableSession[] | undefined> {
  const answer = await within(ms, injected.ask('listRecoverable'));
  if (!answer || answer.ok === false) return undefined;
  return identified(answer.items, { numbers: ['durationSec', 'sizeBytes', 'peakAbs', 'startedAt'] });
}

/** The shell's recordings, unfinished or not yet uploaded, without those of other users. Rejects without an answer. */
export async function listedRecordings(ms?: number): Promise<RecoverableSession[]> {
  const items = await listAll(ms);
  if (items) dropOldNotes(items);
  const [known, isMine] = [notes(), ownCheck()];
  return (items ?? []).filter(({ id }) => isMine(known[id]?.owner));
}

/** The same, but empty without an answer. */
export const recoverableRecordings = () => listedRecordings().catch((): RecoverableSession[] => []);

/**
 * Makes the shell delete a recording; false when it still has it. Its list decides: older shells can't delete a recording, but
 * remove it themselves after its upload, and others refuse to delete one that they have removed.
 */
export async function discardNative(id: string): Promise<boolean> {
  const asked = within(ANSWER_MS, injected.ask('discardRecording', id));
  const isDeleted = await asked.then(() => injected.has('discardRecording'), () => false);
  const listed = await listAll().catch(() => undefined);
  const isGone = listed ? listed.every((one) => one.id !== id) : isDeleted;
  if (isGone) closeNote(id);
  return isGone;
}
