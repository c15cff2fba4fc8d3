import { loadJson, saveJson } from '../net';
import { holdKeepAlive } from '../shell/keep-alive';
import type { PendingEntry } from './types';

// The recordings whose minutes are awaited, oldest first. They are stored, so that they are followed over restarts.

const STORED = 'kx_pending_v1';
/** After this time the service itself gives up on a recording. */
const LIFE_MS = 2 * 3_600_000;

let entries: PendingEntry[] = [];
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
  entries = entries.filter((one) => one !== entry);
  saveEntries();
}

export function saveEntries(): void {
  saveJson(STORED, entries);
  keepAlive();
}

export function restoreEntries(): void {
  const stored = loadJson<PendingEntry[]>(STORED);
  entries = Array.isArray(stored) ? stored.filter((entry) => entry?.recId) : [];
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
