import { emit, navigateTo, on, openRecord, publish, recordings, stateOf, type Recording } from '../../core';
import { whenUserLeaves } from '../../net';
import { announceEntry, stepOf } from './announcements';
import { followEntry, followExpired, forget, leave } from './follow-entry';
import { askNow } from './follow-record';
import { addEntry, draftOf, entryOf, forgetEntries, pendingEntries, restoreEntries } from './pending-entries';
import type { EnqueueOptions, PendingEntry, PendingEvent, PendingRow } from '../types';
import { clearPlaceholder, placeholderNativeIds, placeholderRows, putPlaceholder, takePlaceholder } from './upload-placeholder';
import { countDown, entryRow, percentage, remainingText, totalSeconds } from './waiting-time';

function enqueue(record: Recording, kind: 'rec' | 'import' = 'rec', options: EnqueueOptions = {}): void {
  if (!record?.id) return;
  const known = entryOf(record.id);
  if (known && !known.expiredAt) return;
  if (known) forget(known);
  const entry: PendingEntry = {
    recId: record.id,
    nativeId: options.nativeId ?? '',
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
  addEntry(entry, options.draft);
  announceEntry(entry);
  void followEntry(entry);
}

async function open(recId: string): Promise<void> {
  const entry = entryOf(recId);
  if (!entry || entry.draftSeen || entry.state === 'done') return void (await openRecord(recId));
  // Its progress needs nothing of the record itself: it is shown without waiting for it.
  opened = entry;
  navigateTo('summary', recId);
}

/** The recording whose progress is wanted, until the summary view takes it up. */
let opened: PendingEntry | undefined;

function takeOpened(): { entry: PendingEntry; reached: PendingEvent } | undefined {
  const entry = opened;
  opened = undefined;
  return entry && { entry, reached: stepOf(entry) };
}

function rows(): PendingRow[] {
  return [...placeholderRows(), ...pendingEntries().filter(({ recId }) => !recordings.isHidden(recId)).map((entry) => entryRow(entry))];
}

function claimedNativeIds(): { [id: string]: 1 } {
  const ids = [...placeholderNativeIds(), ...pendingEntries().map(({ nativeId }) => nativeId)];
  return Object.fromEntries(ids.filter((id) => id).map((id) => [id, 1]));
}

/** Follows recordings until their minutes are ready. Published as `__kxPending`. */
export const pending = {
  enqueue,
  /** Native sessions that an entry or an upload placeholder already stands for. */
  claimedNativeIds,
  has: (recId: string) => entryOf(recId) !== null,
  get: entryOf,
  list: () => [...pendingEntries()],
  rows,
  /** Puts up the one row between a stop and the record's creation; returns what takes it down again. */
  placeholder: putPlaceholder,
  /** Asks the service now. */
  kick(): void {
    askNow();
    followExpired();
  },
  /** Opens a pending recording: its progress, or its minutes once a draft is readable. */
  open,
  takeOpened,
  /** The live captions of this recording while it is waited for. */
  draft: draftOf,
};

const published = {
  ...pending,
  /** Takes over the upload placeholder. Inside the bundle, whoever has put one up takes it down. */
  enqueue(record: Recording, kind: 'rec' | 'import' = 'rec', options: EnqueueOptions = {}): void {
    if (!record?.id) return;
    const taken = takePlaceholder(kind, options.nativeId);
    enqueue(record, kind, { ...options, nativeId: options.nativeId || taken });
  },
  clearPlaceholder,
  subText: (of: string | { recId: string }) => ofEntry(of, (entry) => entryRow(entry).sub, ''),
  remainText: (recId: string) => ofEntry(recId, (entry) => remainingText(countDown(entry)), ''),
  pct: (recId: string) => ofEntry(recId, percentage, 0),
  _etaSec: totalSeconds,
  _classify: (record: Recording | null) => record && stateOf(record),
};

function ofEntry<T>(of: string | { recId: string }, read: (entry: PendingEntry) => T, missing: T): T {
  const entry = entryOf(typeof of === 'string' ? of : of.recId);
  return entry ? read(entry) : missing;
}

declare global {
  interface Window {
    __kxPending: typeof published;
  }
}

export function installPendingQueue(): void {
  publish({ __kxPending: published });
  restoreEntries();
  for (const entry of pendingEntries()) void followEntry(entry);
  on('record-deleted', ({ id }) => {
    const entry = entryOf(id);
    if (!entry) return;
    // What is still followed ends with the service's own word that it is gone.
    if (entry.expiredAt) forget(entry);
    emit('pending-changed', { recId: id, state: 'gone' });
  });
  whenUserLeaves(() => {
    pendingEntries().forEach(leave);
    forgetEntries();
  });
  document.addEventListener('visibilitychange', () => !document.hidden && followExpired());
}
