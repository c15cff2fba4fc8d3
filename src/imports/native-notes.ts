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

/** The notes on what the shell lists now. What is new, from the recording card too, belongs to whoever is signed in. */
export function noteListed(ids: string[]): Notes {
  const known = loadJson<Notes>(KEY) ?? {};
  const notes = Object.fromEntries(ids.map((id) => [id, known[id] ?? { owner: recordingOwner(), generateSummary: true }]));
  if (JSON.stringify(notes) !== JSON.stringify(known)) saveJson(KEY, notes);
  return notes;
}
