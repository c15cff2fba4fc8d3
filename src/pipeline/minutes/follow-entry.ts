import { App, countOf, emit, hasMinutes, recordings, reprocess, showFailToast, showReadyToast, stateOf } from '../../core';
import type { Recording, RecordState } from '../../core';
import { injected } from '../../shell';
import { announce, announceEntry } from './announcements';
import { followRecord } from './follow-record';
import { endOfLife, removeEntry, saveEntries } from './pending-entries';
import { hasFinalMinutes, hasReadableDraft, isComplete, isWorthMinutes } from './record-state';
import { rereadList } from '../reread-list';
import type { PendingEntry } from '../types';

// Follows one recording until its minutes are there, and notifies the user.

/** Requests for missing minutes, while the service doesn't answer them. */
const MAX_TRIES = 2;
/** After this time, the end of a recording is no news. */
const NEWS_MS = 86_400_000;

const following = new Map<PendingEntry, AbortController>();

const isOpen = ({ recId }: PendingEntry) => App.activeId === recId;

/** 2.5 s, up to 10 s while the service doesn't answer, and more for many recordings: requests a minute are limited. */
function pauseMs(misses: number): number {
  return Math.max(Math.min(10_000, 2500 * 2 ** misses), following.size * 900);
}

export async function followEntry(entry: PendingEntry): Promise<void> {
  if (following.has(entry)) return;
  const scope = new AbortController();
  following.set(entry, scope);
  const end = await followRecord(entry.recId, async (record, asked) => {
    const isFinished = await processAnswer(entry, record, asked);
    // Stored before the end is announced: listeners find the new data in the lists and in the open record.
    if (isFinished) recordings.put(record, asked);
    return isFinished;
  }, {
    signal: scope.signal,
    pauseMs,
    until: endOfLife(entry),
  });
  if (end === 'late') expire(entry);
  else if (end !== 'stopped') conclude(entry, end);
  following.delete(entry);
}

/** The transcript is finished, but its minutes are missing. */
function lacksMinutes({ wantsSummary, tries }: PendingEntry, record: Recording): boolean {
  return wantsSummary !== false && tries < MAX_TRIES && stateOf(record) === 'done' && !hasMinutes(record) && isWorthMinutes(record);
}

/**
 * Requests missing minutes. True when the answer contains them; they are copied into `record`. The service may take longer
 * than the request lasts: then a later answer contains them.
 */
async function askForMinutes(entry: PendingEntry, record: Recording): Promise<boolean> {
  const answer = await reprocess(entry.recId, 'minutes').catch(() => undefined);
  entry.tries = answer ? MAX_TRIES : entry.tries + 1;
  return answer !== undefined && hasMinutes(answer) && stateOf(Object.assign(record, answer)) === 'done';
}

/** Applies one answer about the record. True when it is the final one. */
async function processAnswer(entry: PendingEntry, record: Recording, asked: number): Promise<boolean> {
  // The user has deleted the recording, and the service hasn't confirmed. It may still refuse: keep following.
  if (recordings.isHidden(entry.recId)) return false;
  entry.lastPollAt = Date.now();
  if (hasReadableDraft(record) && !entry.draftSeen) {
    Object.assign(entry, { draftSeen: true, draftDecisions: countOf(record.decisions), draftTodos: countOf(record.todos) });
    announce({ recId: entry.recId, state: entry.state, draftJustReady: true });
    if (isOpen(entry)) recordings.put(record, asked);
    else rereadList();
  }
  const isIncomplete = lacksMinutes(entry, record);
  const state = isIncomplete ? 'summarizing' : stateOf(record);
  if (isFinal(entry, state)) return true;
  entry.state = state;
  saveEntries();
  announceEntry(entry, record);
  // Once for the transcript, and again for the minutes made from it, or made anew: further steps may take long.
  const areMinutesFinal = hasFinalMinutes(record);
  const isNews = entry._segLoaded !== areMinutesFinal || record.summary !== recordings.get(entry.recId)?.summary;
  if (state === 'summarizing' && isOpen(entry) && isNews) {
    entry._segLoaded = areMinutesFinal;
    recordings.put(record, asked);
  }
  return isIncomplete && askForMinutes(entry, record);
}

/** The transcript is the end where the user wants no minutes. */
function isFinal({ wantsSummary }: PendingEntry, state: RecordState): boolean {
  return state === 'done' || state === 'tr_failed' || (state === 'summarizing' && wantsSummary === false);
}

function conclude(entry: PendingEntry, record: Recording | 'gone'): void {
  if (record === 'gone') {
    announceEntry(entry);
    leave(entry);
    return rereadList();
  }
  entry.state = stateOf(record) === 'tr_failed' ? 'tr_failed' : 'done';
  // The user has deleted the recording.
  if (recordings.isHidden(entry.recId)) return leave(entry);
  announceEntry(entry, record);
  leave(entry);
  rereadList();
  // From now on the sound comes from the service.
  if (entry.state === 'done' && entry.localAudio?.url.startsWith('blob:')) URL.revokeObjectURL(entry.localAudio.url);
  if (entry.areSeen || Date.now() - entry.startedAt > NEWS_MS) return;
  if (entry.state === 'done' && hasWanted(entry, record)) notifyReady(entry, record);
  // The row of an expired entry has shown the failure before.
  else if (!document.hidden && !entry.expiredAt) showFailToast(entry.recId);
}

/** The record has its minutes, or its transcript where the user wants no minutes. */
function hasWanted({ wantsSummary }: PendingEntry, record: Recording): boolean {
  return isComplete(record) || (wantsSummary === false && Boolean(record.transcript?.trim()));
}

function notifyReady({ recId, title }: PendingEntry, record: Recording): void {
  const counts = { decisions: countOf(record.decisions), todos: countOf(record.todos) };
  const result = { recordId: recId, title: record.title || title || '录音', ...counts };
  injected.tell('notifyResult', result);
  if (!document.hidden) showReadyToast(recId, hasMinutes(record));
}

/** Keeps the entry as a failed row. It is followed again whenever the user returns. */
function expire(entry: PendingEntry): void {
  Object.assign(entry, { state: 'tr_failed', expiredAt: Date.now() });
  saveEntries();
  announce({ expired: 1 });
}

/** Stops following, and deletes the entry. */
export function forget(entry: PendingEntry): void {
  following.get(entry)?.abort();
  removeEntry(entry);
}

export function leave(entry: PendingEntry): void {
  forget(entry);
  emit('pending-changed', { recId: entry.recId, state: 'gone' });
}
