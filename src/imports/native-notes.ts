import { asText, loadItem, loadJson, within } from '../net';
import { saveWithCopy } from '../net/own';
import { recordingOwner, unnotedOwner } from '../pipeline';
import { injected, type NativeImportItem } from '../shell';

// The page's notes about the shell's imports: the owner, whether minutes are wanted, and when failed uploads are repeated. The
// owner is the user who has started the import, even when another one is signed in once the shell lists it.

export interface NativeImportNote {
  /** Absent for a guest. */
  owner?: string;
  generateSummary: boolean;
  /** The number of failed uploads. */
  retries?: number;
  /** The time of the next automatic upload; 0 for none. Absent until the failure of the last upload is counted. */
  nextRetryAt?: number;
}

/** By the id of the shell's import. Before the shell has created one, by the card's file name, or by the source. */
interface Notes {
  [name: string]: NativeImportNote;
}

const KEY = 'kx_native_imports';

/** The sources of the shell's imports: its file picker, and the recording card, which also sends files unasked. */
export type Source = 'picker' | 'card';
const SOURCES: readonly string[] = ['picker', 'card'] satisfies Source[];

let parsed: { text: string | null; notes: Notes } = { text: null, notes: {} };

/** Parsed only after a change: the shell's list is read every two seconds, and the notes may cover months of imports. */
function storedNotes(): Notes {
  const text = loadItem(KEY);
  if (text !== parsed.text) parsed = { text, notes: loadJson<Notes>(KEY) ?? {} };
  return parsed.notes;
}

const store = (all: Notes) => saveWithCopy(KEY, JSON.stringify(all));

export function noteNativeImports(names: string[], note: NativeImportNote): void {
  store({ ...storedNotes(), ...Object.fromEntries(names.map((name) => [name, note])) });
}

/** Notes the present user as the owner of the next imports. Has to run before the shell is asked. `files` are names on the card. */
export function noteOrder(source: Source, files: string[] = []): void {
  const [known, owner] = [storedNotes(), recordingOwner()];
  const unknown = [source, ...files].filter((name) => !known[name] || known[name].owner !== owner);
  if (unknown.length > 0) noteNativeImports(unknown, { owner, generateSummary: true });
}

const ANSWER_MS = 5000;

/** The card's file names by import id, as far as the shell reports them. */
async function cardFiles(): Promise<Map<string, string>> {
  const ledger = await within(ANSWER_MS, injected.ask('penLedger', '')).catch(() => undefined);
  return new Map(Object.entries(ledger?.items ?? {}).map(([name, { import_id }]) => [asText(import_id), name]));
}

const MAX_UNLISTED = 500;

type Listed = Pick<NativeImportItem, 'id' | 'sourceKind'>;
const sourceOf = ({ sourceKind }: Listed): Source => (sourceKind === 'pen' ? 'card' : 'picker');

/** Adds notes for newly listed imports, and returns all. An import that is missing in one list keeps its note, and so its owner. */
export async function noteListed(items: Listed[]): Promise<Notes> {
  const before = storedNotes();
  const added = items.filter(({ id }) => !before[id]);
  if (added.length === 0) return before;
  const files = added.some((item) => sourceOf(item) === 'card') ? await cardFiles() : undefined;
  const known = storedNotes();
  const listed = new Set(items.map(({ id }) => id));
  const unlisted = Object.keys(known).filter((name) => !listed.has(name) && !SOURCES.includes(name));
  for (const name of unlisted.slice(0, -MAX_UNLISTED)) delete known[name];
  for (const item of added) {
    known[item.id] ??= known[files?.get(item.id) ?? ''] ?? known[sourceOf(item)] ?? { owner: unnotedOwner(), generateSummary: true };
  }
  store(known);
  return known;
}
