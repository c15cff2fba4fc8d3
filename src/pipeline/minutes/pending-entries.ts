import { asText, listOf, loadJson, saveJson } from '../../net';
import { AFTERWARDS, holdKeepAlive } from '../../shell/keep-alive';
import type { PendingEntry } from '../types';

// The recordings whose minutes are awaited, oldest first. They are stored, to be followed after a restart.

const STORED = 'kx_pending_v1';
/** The service gives up on a recording after this time. */
const LIFE_MS = 2 * 3_600_000;

let entries: PendingEntry[] = [];
/**
 * The start times of entries removed by this page. Another page may store such an entry again; one with a later start is
 * new.
 */
const ended = new Map<string, number>();
/** The live captions of these recordings. */
const liveTexts = new Map<string, string>();

export const pendingEntries = (): readonly PendingEntry[] => entries;
export const entryOf = (recId: string) => entries.find((entry) => entry.recId === recId) ?? null;
export const liveTextOf = (recId: string) => liveTexts.get(recId) ?? '';
export const endOfLife = ({ startedAt }: PendingEntry) => startedAt + LIFE_MS;

export function addEntry(entry: PendingEntry, liveText = ''): void {
  entries.push(entry);
  if (liveText.trim()) liveTexts.set(entry.recId, liveText.trim());
  saveEntries();
  setTimeout(keepAlive, LIFE_MS);
}

export function removeEntry(entry: PendingEntry): void {
  liveTexts.delete(entry.recId);
  ended.set(entry.recId, entry.startedAt);
  entries = entries.filter((one) => one !== entry);
  saveEntries();
}

/** Keeps the stored entries of other open pages, which follow their own recordings. */
export function saveEntries(): void {
  const ofOthers = storedEntries().filter(({ recId, startedAt }) => ended.get(recId) !== startedAt && !entryOf(recId));
  saveJson(STORED, [...ofOthers, ...entries]);
  keepAlive();
}

function storedEntries(): PendingEntry[] {
  return listOf(loadJson<PendingEntry[]>(STORED), { texts: ['recId', 'nativeId'] });
}

/** Includes the entries of ended pages. */
export function forgetEntries(): void {
  saveJson(STORED, []);
}

export function restoreEntries(): void {
  entries = storedEntries();
  for (const entry of entries) {
    // A blob address ends with its page, and earlier versions have stored sound without an address.
    const address = asText(entry.localAudio?.url);
    if (!address || address.startsWith('blob:')) entry.localAudio = null;
  }
  keepAlive();
  setTimeout(keepAlive, LIFE_MS);
}

let stopKeepAlive: (() => void) | null = null;

/** Keeps the app alive in the background while a recording can still finish: without a network, not for days. */
function keepAlive(): void {
  const needed = entries.some((entry) => !entry.expiredAt && Date.now() < endOfLife(entry));
  if (needed) stopKeepAlive ??= holdKeepAlive(AFTERWARDS);
  else {
    stopKeepAlive?.();
    stopKeepAlive = null;
  }
}
