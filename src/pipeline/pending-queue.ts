import { App, emit, openRecord, publish, showFailToast, showReadyToast, type Record } from '../core';
import { readJson, whenUserLeaves, writeJson } from '../net';
import { injected } from '../shell';
import { holdKeepAlive } from '../shell/keep-alive';
import { announce } from './announcements';
import { askNow, followRecord, lookAtRecord } from './follow-record';
import { countOf, hasMinutes, hasReadableDraft, isWorthMinutes, stateOf } from './record-state';
import { reprocess } from './reprocess';
import type { EnqueueOptions, PendingEntry, PendingEvent, PendingRow, PendingState } from './types';
import { clearPlaceholder, placeholderNativeId, placeholderRow, putPlaceholder, takePlaceholder } from './upload-placeholder';
import { entryRow, percentage, remainingSeconds, remainingText, totalSeconds } from './waiting-time';

const STORED = 'kx_pending_v1';
/** After this time the service itself gives up on a recording. */
const LIFE_MS = 2 * 3_600_000;

let entries: PendingEntry[] = [];
/** Ends the following of an entry that leaves the queue. */
const following = new Map<string, AbortController>();
/** The live captions of the recordings that are waited for. */
const drafts = new Map<string, string>();

const get = (recId: string) => entries.find((entry) => entry.recId === recId) ?? null;
const isOpen = ({ recId }: PendingEntry) => App.activeId === recId;

function save(): void {
  writeJson(STORED, entries);
  keepAlive();
}

let letGo: (() => void) | null = null;

/** The app stays alive in the background while anything is still being followed. */
function keepAlive(): void {
  const needed = entries.some(({ expiredAt }) => !expiredAt);
  if (needed) letGo ??= holdKeepAlive({ title: '正在整理', text: '离开应用后仍会继续', ticking: false });
  else {
    letGo?.();
    letGo = null;
  }
}

function enqueue(record: Record, kind: 'rec' | 'import' = 'rec', options: EnqueueOptions = {}): void {
  if (!record?.id) return;
  const taken = takePlaceholder(kind);
  const nativeId = options.nativeId || taken;
  const known = get(record.id);
  if (known && !known.expiredAt) return;
  if (known) forget(known);
  const entry: PendingEntry = {
    recId: record.id,
    nativeId,
    kind: kind === 'import' ? 'import' : 'rec',
    title: record.title ?? '',
    durationSec: Number(record.duration_sec) || 0,
    etaSec: Number(record.metadata?.eta_sec) || 0,
    state: stateOf(record),
    startedAt: Date.now(),
    lastPollAt: 0,
    tries: 0,
    localAudio: options.localAudio ?? null,
    draftSeen: false,
    draftDecisions: 0,
    draftTodos: 0,
    summaryRetried: false,
    ...(options.wantsSummary === false && { wantsSummary: false }),
  };
  if (options.draft?.trim()) drafts.set(record.id, options.draft.trim());
  entries.push(entry);
  save();
  announceEntry(entry);
  void followEntry(entry);
}

function announceEntry(entry: PendingEntry, data: Record | null = null): void {
  const step = stepOf(entry, data);
  window.__kxPendingLast = step;
  announce(step);
}

function stepOf(entry: PendingEntry, data: Record | null = null): PendingEvent {
  const { recId, state, kind } = entry;
  const { sub, pct } = rowOf(entry);
  return { recId, state, kind, sub, pct, remainText: remainingText(remaining(entry)), data, decisions: countOf(data?.decisions), todos: countOf(data?.todos) };
}

function remaining(entry: PendingEntry): number {
  return (entry._lastRemain = remainingSeconds(entry));
}

function rowOf(entry: PendingEntry): PendingRow {
  remaining(entry);
  return entryRow(entry);
}

/** 2.5 s, and up to 10 s while the service doesn't answer. Many recordings share a fixed number of requests a minute. */
function pauseMs(misses: number): number {
  return Math.max(Math.min(10_000, 2500 * 2 ** misses), entries.length * 900);
}

async function followEntry(entry: PendingEntry): Promise<void> {
  const scope = new AbortController();
  following.set(entry.recId, scope);
  const end = await followRecord(entry.recId, (record) => hasArrived(entry, record), {
    signal: scope.signal,
    pauseMs,
    until: entry.startedAt + LIFE_MS,
  });
  if (end === 'late') expire(entry);
  else if (end !== 'stopped') await conclude(entry, end);
}

/** Takes in one look at the record. False while the service still works on it. */
function hasArrived(entry: PendingEntry, record: Record): boolean {
  entry.lastPollAt = Date.now();
  if (hasReadableDraft(record) && !entry.draftSeen) {
    Object.assign(entry, { draftSeen: true, draftDecisions: countOf(record.decisions), draftTodos: countOf(record.todos) });
    announce({ recId: entry.recId, state: entry.state, draftJustReady: true });
    refresh(entry);
  }
  const state = stateOf(record);
  if (isFinal(entry, state)) return true;
  entry.state = state;
  save();
  announceEntry(entry, record);
  if (state === 'summarizing' && isOpen(entry) && !entry._segLoaded) {
    entry._segLoaded = true;
    void App.setActive(entry.recId, { silent: true });
  }
  return false;
}

/** Without minutes to wait for, the transcript is the end. */
function isFinal({ wantsSummary }: PendingEntry, state: PendingState): boolean {
  return state === 'done' || state === 'tr_failed' || (state === 'summarizing' && wantsSummary === false);
}

/** Shows the new state: in the open record when it is this one, else in the list. */
function refresh(entry: PendingEntry): void {
  if (isOpen(entry)) void App.setActive(entry.recId, { silent: true });
  else void App.loadList({ silent: true }).catch(() => undefined);
}

async function conclude(entry: PendingEntry, end: Record | 'gone'): Promise<void> {
  if (end === 'gone') {
    announceEntry(entry);
    return leave(entry);
  }
  entry.state = stateOf(end) === 'tr_failed' ? 'tr_failed' : 'done';
  const wanted = entry.wantsSummary !== false;
  let record = end;
  // Asked once. A page that ends meanwhile asks again at its next start: it never heard the answer.
  if (entry.state === 'done' && wanted && !hasMinutes(record) && isWorthMinutes(record)) {
    record = await reprocess(entry.recId, 'minutes').catch(() => end);
  }
  // Whoever hears of the end finds it in the open record.
  if (isOpen(entry)) await App.setActive(entry.recId, { silent: true });
  // Deleted meanwhile.
  if (!entries.includes(entry)) return;
  announceEntry(entry, record);
  leave(entry);
  void App.loadList({ silent: true }).catch(() => undefined);
  // The service plays it from now on.
  if (entry.state === 'done' && entry.localAudio?.url.startsWith('blob:')) URL.revokeObjectURL(entry.localAudio.url);
  if (entry.state === 'done' && hasMinutes(record)) tellReady(entry, record);
  else if (wanted && !document.hidden) showFailToast(entry.recId);
}

function tellReady({ recId, title, wantsSummary }: PendingEntry, record: Record): void {
  if (wantsSummary === false) return;
  const result = { recordId: recId, title: record.title || title || '录音', decisions: countOf(record.decisions), todos: countOf(record.todos) };
  void injected()?.notifyResult?.(result)?.catch(() => undefined);
  if (!document.hidden) showReadyToast(recId);
}

/** Keeps the entry as a failed row; it is looked at again whenever the user comes back. */
function expire(entry: PendingEntry): void {
  Object.assign(entry, { state: 'tr_failed', expiredAt: Date.now() });
  save();
  announce({ expired: 1 });
}

function forget(entry: PendingEntry): void {
  following.get(entry.recId)?.abort();
  following.delete(entry.recId);
  drafts.delete(entry.recId);
  entries = entries.filter((one) => one !== entry);
  save();
}

function leave(entry: PendingEntry): void {
  forget(entry);
  emit('pending-changed', { recId: entry.recId, state: 'gone' });
}

function kick(): void {
  askNow();
  lookAtExpired();
}

/** The service may have finished an expired recording after all, or a retry may have. */
function lookAtExpired(): void {
  for (const entry of entries.filter(({ expiredAt }) => expiredAt)) {
    void lookAtRecord(entry.recId).then(async (record) => {
      if (!record || !entry.expiredAt || !entries.includes(entry)) return;
      if (record !== 'gone' && !isFinal(entry, stateOf(record))) return;
      delete entry.expiredAt;
      await conclude(entry, record);
    }, () => undefined);
  }
}

async function open(recId: string): Promise<void> {
  const entry = get(recId);
  if (!entry || entry.draftSeen || entry.state === 'done') return void (await openRecord(recId));
  // The screen needs nothing of the record itself: it is shown without waiting for it.
  void App.setActive(recId, { silent: true });
  const { showProgress } = await import('./generation-screen');
  if (App.activeId === recId) showProgress(entry, stepOf(entry));
}

function rows(): PendingRow[] {
  const uploading = placeholderRow();
  return [...(uploading ? [uploading] : []), ...entries.map(rowOf)];
}

function claimedNativeIds(): { [id: string]: 1 } {
  const ids = [placeholderNativeId(), ...entries.map(({ nativeId }) => nativeId)];
  return Object.fromEntries(ids.filter((id) => id).map((id) => [id, 1]));
}

/** Follows recordings until their minutes are ready. Published as `__kxPending`. */
export const pending = {
  /** Takes over the upload placeholder. */
  enqueue,
  /** Native sessions that an entry or the upload placeholder already stands for. */
  claimedNativeIds,
  has: (recId: string) => get(recId) !== null,
  get,
  rows,
  /** Puts up the one row between a stop and the record's creation; returns what takes it down again. */
  placeholder: putPlaceholder,
  /** Asks the service now. */
  kick,
  /** Opens a pending recording: its progress, or its minutes once a draft is readable. */
  open,
  /** Forgets a record that was deleted. */
  drop(recId: string): void {
    const entry = get(recId);
    if (entry) leave(entry);
  },
  /** The live captions of this recording while it is waited for. */
  draft: (recId: string) => drafts.get(recId) ?? '',
};

const published = {
  ...pending,
  list: () => [...entries],
  clearPlaceholder,
  subText: (of: string | { recId: string }) => ofEntry(of, (entry) => rowOf(entry).sub, ''),
  remainText: (recId: string) => ofEntry(recId, (entry) => remainingText(remaining(entry)), ''),
  pct: (recId: string) => ofEntry(recId, percentage, 0),
  _etaSec: totalSeconds,
  _classify: (record: Record | null) => record && stateOf(record),
};

function ofEntry<T>(of: string | { recId: string }, read: (entry: PendingEntry) => T, missing: T): T {
  const entry = get(typeof of === 'string' ? of : of.recId);
  return entry ? read(entry) : missing;
}

declare global {
  interface Window {
    __kxPending: typeof published;
  }
}

export function installPendingQueue(): void {
  publish({ __kxPending: published });
  const stored = readJson<PendingEntry[]>(STORED);
  entries = Array.isArray(stored) ? stored.filter((entry) => entry?.recId) : [];
  for (const entry of entries) {
    // An address of the ended page's memory.
    if (entry.localAudio?.url.startsWith('blob:')) entry.localAudio = null;
    if (!entry.expiredAt) void followEntry(entry);
  }
  keepAlive();
  lookAtExpired();
  whenUserLeaves(() => entries.forEach(leave));
  document.addEventListener('visibilitychange', () => !document.hidden && lookAtExpired());
}
