import { loadJson, saveJson } from '../../net';
import { holdKeepAlive } from '../../shell/keep-alive';
import type { PendingEntry } from '../types';

// The recordings whose minutes are awaited, oldest first. They are stored, so that they are followed over restarts.

const STORED = 'kx_pending_v1';
/** After this time the service itself gives up on a recording. */
const LIFE_MS = 2 * 3_600_000;

let entries: PendingEntry[] = [];
/** When those had begun that have ended here: another open page may not know that yet, or have begun one of them anew. */
const ended = new Map<string, number>();
/** The live captions of these recordings. */
const drafts = new Map<string, string>();

export const pendingEntries = (): readonly PendingEntry[] => entries;
export const entryOf = (recId: string) => entries.find((entry) => entry.recId === recId) ?? null;
export const draftOf = (recId: string) => drafts.get(recId) ?? '';
export const endOfLife = ({ startedAt }: PendingEntry) => startedAt + LIFE_MS;

export function addEntry(entry: PendingEntry, draft = ''): void {
  entries.push(entry);
  if (draft.trim()) drafts.set(entry.recId, draft.trim());
  saveEntries();
  setTimeout(keepAlive, LIFE_MS);
}

export function removeEntry(entry: PendingEntry): void {
  drafts.delete(entry.recId);
  ended.set(entry.recId, entry.startedAt);
  entries = entries.filter((one) => one !== entry);
  saveEntries();
}

/** Each open page follows its own recordings; none may forget those of the others. */
export function saveEntries(): void {
  const ofOthers = storedEntries().filter(({ recId, startedAt }) => ended.get(recId) !== startedAt && !entryOf(recId));
  saveJson(STORED, [...ofOthers, ...entries]);
  keepAlive();
}

function storedEntries(): PendingEntry[] {
  const stored = loadJson<PendingEntry[]>(STORED);
  return Array.isArray(stored) ? stored.filter((entry) => entry?.recId) : [];
}

/** Also what a page that is gone has left for the user who leaves. */
export function forgetEntries(): void {
  saveJson(STORED, []);
}

export function restoreEntries(): void {
  entries = storedEntries();
  for (const entry of entries) {
    // An address of the ended page's memory.
    if (entry.localAudio?.url.startsWith('blob:')) entry.localAudio = null;
  }
  keepAlive();
  setTimeout(keepAlive, LIFE_MS);
}

let letGo: (() => void) | null = null;

/** The app stays alive in the background for what may still end well, but not for days without a network. */
function keepAlive(): void {
  const needed = entries.some((entry) => !entry.expiredAt && Date.now() < endOfLife(entry));
  if (needed) letGo ??= holdKeepAlive({ title: '正在整理', text: '离开应用后仍会继续', ticking: false });
  else {
    letGo?.();
    letGo = null;
  }
}
