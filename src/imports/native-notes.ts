import { loadItem, loadJson, saveItem, saveJson } from '../net';
import { recordingOwner } from '../pipeline';

// What the shell doesn't tell of its imports when the page comes back: whose they are, whether minutes are wanted, and
// how often they were sent in vain.

export interface NativeImportNote {
  /** Absent for a guest. */
  owner?: string;
  generateSummary: boolean;
  /** How often its upload has failed. */
  retries?: number;
}

interface Notes {
  [nativeId: string]: NativeImportNote;
}

const KEY = 'kx_native_imports';
/** Who was signed in when the shell's list was last looked at. */
const USER = 'kx_native_imports_user';

let read: { text: string | null; notes: Notes } = { text: null, notes: {} };

/** The shell's list is looked at all day long: the notes on months of imports are parsed again only when they are other ones. */
function storedNotes(): Notes {
  const text = loadItem(KEY);
  if (text !== read.text) read = { text, notes: loadJson<Notes>(KEY) ?? {} };
  return read.notes;
}

export function noteNativeImports(ids: string[], note: NativeImportNote): void {
  saveJson(KEY, { ...storedNotes(), ...Object.fromEntries(ids.map((id) => [id, note])) });
}

const MOST_KEPT = 500;

/**
 * The notes on what the shell has listed. What is new, from the recording card too, belongs to whoever has been signed
 * in since the last look: what came before that is the last user's.
 * What the shell leaves out for once keeps its note: it would come back as somebody else's.
 */
export function noteListed(ids: string[]): Notes {
  const known = storedNotes();
  const user = recordingOwner();
  const last = loadItem(USER);
  if (user && user !== last) saveItem(USER, user);
  const added = ids.filter((id) => !known[id]);
  if (added.length === 0) return known;
  const listed = new Set(ids);
  const unlisted = Object.keys(known).filter((id) => !listed.has(id));
  for (const id of unlisted.slice(0, -MOST_KEPT)) delete known[id];
  for (const id of added) known[id] = { owner: last ?? user, generateSummary: true };
  saveJson(KEY, known);
  return known;
}
