import { App, countOf, emit, hasMinutes, recordings, reprocess, showFailToast, showReadyToast, stateOf, type Recording, type RecordState } from '../../core';
import { injected } from '../../shell';
import { announce, announceEntry } from './announcements';
import { followRecord } from './follow-record';
import { endOfLife, pendingEntries, removeEntry, saveEntries } from './pending-entries';
import { hasReadableDraft, isUnderstood, isWorthMinutes } from './record-state';
import { rereadList } from '../reread-list';
import type { PendingEntry } from '../types';

// The way of one awaited recording to its minutes, and what the user is told at its end.

/** How often missing minutes are asked for when the service doesn't answer. */
const MOST_TRIES = 2;

const following = new Map<PendingEntry, AbortController>();

const isOpen = ({ recId }: PendingEntry) => App.activeId === recId;

/** 2.5 s, and up to 10 s while the service doesn't answer. Many recordings share a fixed number of requests a minute. */
function pauseMs(misses: number): number {
  return Math.max(Math.min(10_000, 2500 * 2 ** misses), following.size * 900);
}

export async function followEntry(entry: PendingEntry): Promise<void> {
  if (following.has(entry)) return;
  const scope = new AbortController();
  following.set(entry, scope);
  const end = await followRecord(entry.recId, async (record, asked) => {
    const isThere = await hasArrived(entry, record);
    // Whoever hears of the end finds it in every list, and in the open record.
    if (isThere) recordings.put(record, asked);
    return isThere;
  }, {
    signal: scope.signal,
    pauseMs,
    until: endOfLife(entry),
  });
  if (end === 'late') expire(entry);
  else if (end !== 'stopped') conclude(entry, end);
  following.delete(entry);
}

/** The service may have finished an expired recording after all, or a retry may have. */
export function followExpired(): void {
  for (const entry of pendingEntries()) if (entry.expiredAt) void followEntry(entry);
}

/** A transcript that came without the minutes it should have. */
function lacksMinutes({ wantsSummary, tries }: PendingEntry, record: Recording): boolean {
  return wantsSummary !== false && tries < MOST_TRIES && stateOf(record) === 'done' && !hasMinutes(record) && isWorthMinutes(record);
}

/**
 * True when the answer has them, which `record` then has too. Making them may take longer than a request lives: whether
 * they came then, the next look at the record tells.
 */
async function askForMinutes(entry: PendingEntry, record: Recording): Promise<boolean> {
  const answer = await reprocess(entry.recId, 'minutes').catch(() => undefined);
  entry.tries = answer ? MOST_TRIES : entry.tries + 1;
  return answer !== undefined && hasMinutes(answer) && stateOf(Object.assign(record, answer)) === 'done';
}

/** Takes in one look at the record. False while there is more to come. */
async function hasArrived(entry: PendingEntry, record: Recording): Promise<boolean> {
  // Deleted, and the service hasn't done that yet. Should it refuse, the recording is waited for as before.
  if (recordings.isHidden(entry.recId)) return false;
  entry.lastPollAt = Date.now();
  if (hasReadableDraft(record) && !entry.draftSeen) {
    Object.assign(entry, { draftSeen: true, draftDecisions: countOf(record.decisions), draftTodos: countOf(record.todos) });
    announce({ recId: entry.recId, state: entry.state, draftJustReady: true });
    refresh(entry);
  }
  const isIncomplete = lacksMinutes(entry, record);
  const state = isIncomplete ? 'summarizing' : stateOf(record);
  if (isFinal(entry, state)) return true;
  entry.state = state;
  saveEntries();
  announceEntry(entry, record);
  if (state === 'summarizing' && isOpen(entry) && !entry._segLoaded) {
    entry._segLoaded = true;
    void recordings.refresh(entry.recId);
  }
  return isIncomplete && askForMinutes(entry, record);
}

/** Without minutes to wait for, the transcript is the end. */
function isFinal({ wantsSummary }: PendingEntry, state: RecordState): boolean {
  return state === 'done' || state === 'tr_failed' || (state === 'summarizing' && wantsSummary === false);
}

/** Shows the new state: in the open record when it is this one, else in the list. */
function refresh(entry: PendingEntry): void {
  if (isOpen(entry)) void recordings.refresh(entry.recId);
  else rereadList();
}

function conclude(entry: PendingEntry, record: Recording | 'gone'): void {
  if (record === 'gone') {
    announceEntry(entry);
    return leave(entry);
  }
  entry.state = stateOf(record) === 'tr_failed' ? 'tr_failed' : 'done';
  // Its user has deleted it just now.
  if (recordings.isHidden(entry.recId)) return leave(entry);
  announceEntry(entry, record);
  leave(entry);
  rereadList();
  // The service plays it from now on.
  if (entry.state === 'done' && entry.localAudio?.url.startsWith('blob:')) URL.revokeObjectURL(entry.localAudio.url);
  if (entry.state === 'done' && entry.wantsSummary === false) return;
  if (entry.state === 'done' && isUnderstood(record)) tellReady(entry, record);
  else if (!document.hidden) showFailToast(entry.recId);
}

function tellReady({ recId, title }: PendingEntry, record: Recording): void {
  const result = { recordId: recId, title: record.title || title || '录音', decisions: countOf(record.decisions), todos: countOf(record.todos) };
  void injected()?.notifyResult?.(result)?.catch(() => undefined);
  if (!document.hidden) showReadyToast(recId, hasMinutes(record));
}

/** Keeps the entry as a failed row; it is looked at again whenever the user comes back. */
function expire(entry: PendingEntry): void {
  Object.assign(entry, { state: 'tr_failed', expiredAt: Date.now() });
  saveEntries();
  announce({ expired: 1 });
}

/** Ends the following and the entry with it. */
export function forget(entry: PendingEntry): void {
  following.get(entry)?.abort();
  removeEntry(entry);
}

export function leave(entry: PendingEntry): void {
  forget(entry);
  emit('pending-changed', { recId: entry.recId, state: 'gone' });
}
