import { loadItem, loadJson, saveJson, within } from '../net';
import { recordingOwner, UNKNOWN } from '../pipeline';
import { injected, type NativeImportItem } from '../shell';

// What the shell doesn't tell of its imports when the page comes back: whose they are, whether minutes are wanted, and
// how often they were sent in vain. Whoever has ordered an import owns it, whoever is signed in when the shell lists it.

export interface NativeImportNote {
  /** Absent for a guest. */
  owner?: string;
  generateSummary: boolean;
  /** How often its upload has failed. */
  retries?: number;
}

/** By the shell's import. Before there is one, by its order: a file of the recording card, or whatever comes from there next. */
interface Notes {
  [name: string]: NativeImportNote;
}

const KEY = 'kx_native_imports';

/** What the user has last had the shell import: from its picker, or from the recording card, which also gives files by itself. */
export type Source = 'picker' | 'card';
const SOURCES: readonly string[] = ['picker', 'card'] satisfies Source[];

let read: { text: string | null; notes: Notes } = { text: null, notes: {} };

/** The shell's list is looked at all day long: the notes on months of imports are parsed again only when they are other ones. */
function storedNotes(): Notes {
  const text = loadItem(KEY);
  if (text !== read.text) read = { text, notes: loadJson<Notes>(KEY) ?? {} };
  return read.notes;
}

export function noteNativeImports(names: string[], note: NativeImportNote): void {
  saveJson(KEY, { ...storedNotes(), ...Object.fromEntries(names.map((name) => [name, note])) });
}

/** To be called before the shell hears of it. `files` are the card's own names of what is wanted. */
export function noteOrder(source: Source, files: string[] = []): void {
  const [known, owner] = [storedNotes(), recordingOwner()];
  const unknown = [source, ...files].filter((name) => !known[name] || known[name].owner !== owner);
  if (unknown.length > 0) noteNativeImports(unknown, { owner, generateSummary: true });
}

const ANSWER_MS = 5000;

/** Which file of the recording card an import came of, as far as the shell tells. */
async function cardFiles(): Promise<Map<string | undefined, string>> {
  const ledger = await within(ANSWER_MS, Promise.resolve(injected()?.penLedger?.(''))).catch(() => undefined);
  return new Map(Object.entries(ledger?.items ?? {}).map(([name, { import_id }]) => [import_id, name]));
}

const MOST_KEPT = 500;

type Listed = Pick<NativeImportItem, 'id' | 'sourceKind'>;
const sourceOf = ({ sourceKind }: Listed): Source => (sourceKind === 'pen' ? 'card' : 'picker');

/**
 * The notes on what the shell has listed.
 * What it leaves out for once keeps its note: it would come back as somebody else's.
 */
export async function noteListed(items: Listed[]): Promise<Notes> {
  const isFirstLook = loadItem(KEY) === null;
  const before = storedNotes();
  const added = items.filter(({ id }) => id && !before[id]);
  if (added.length === 0 && !isFirstLook) return before;
  const files = added.some((item) => sourceOf(item) === 'card') ? await cardFiles() : undefined;
  const known = storedNotes();
  const listed = new Set(items.map(({ id }) => id));
  const unlisted = Object.keys(known).filter((name) => !listed.has(name) && !SOURCES.includes(name));
  for (const name of unlisted.slice(0, -MOST_KEPT)) delete known[name];
  // An earlier version made no notes: all is its user's.
  const owner = isFirstLook ? recordingOwner() : UNKNOWN;
  for (const item of added) {
    known[item.id] ??= known[files?.get(item.id) ?? ''] ?? known[sourceOf(item)] ?? { owner, generateSummary: true };
  }
  saveJson(KEY, known);
  return known;
}
