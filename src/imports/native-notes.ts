import { loadJson, saveJson } from '../net';
import { recordingOwner } from '../pipeline';

// What the shell doesn't tell of its imports when the page comes back: whose they are, and whether minutes are wanted.

export interface NativeImportNote {
  /** Absent for a guest. */
  owner?: string;
  generateSummary: boolean;
}

interface Notes {
  [nativeId: string]: NativeImportNote;
}

const KEY = 'kx_native_imports';

export function noteNativeImports(ids: string[], note: NativeImportNote): void {
  saveJson(KEY, { ...loadJson<Notes>(KEY), ...Object.fromEntries(ids.map((id) => [id, note])) });
}

const MOST_KEPT = 500;

/**
 * The notes on what the shell has listed. What is new, from the recording card too, belongs to whoever is signed in.
 * What the shell leaves out for once keeps its note: it would come back as somebody else's.
 */
export function noteListed(ids: string[]): Notes {
  const known = loadJson<Notes>(KEY) ?? {};
  const added = ids.filter((id) => !known[id]);
  if (added.length === 0) return known;
  const unlisted = Object.keys(known).filter((id) => !ids.includes(id));
  for (const id of unlisted.slice(0, -MOST_KEPT)) delete known[id];
  for (const id of added) known[id] = { owner: recordingOwner(), generateSummary: true };
  saveJson(KEY, known);
  return known;
}
