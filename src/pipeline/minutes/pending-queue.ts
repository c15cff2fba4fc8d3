import { emit, navigateTo, on, openRecord, publish, recordings, showReadyToast, stateOf, type Recording } from '../../core';
import { recordingHere } from '../../core/places/place';
import { whenUserLeaves } from '../../net';
import { announceEntry, stepOf } from './announcements';
import { followEntry, forget, leave } from './follow-entry';
import { askNow } from './follow-record';
import { addEntry, entryOf, forgetEntries, liveTextOf, pendingEntries, restoreEntries, saveEntries } from './pending-entries';
import type { EnqueueOptions, PendingEntry, PendingEvent, PendingRow } from '../types';
import { hasFinalMinutes } from './record-state';
import { clearPlaceholder, placeholderNativeIds, placeholderRows, putPlaceholder, takePlaceholder } from './upload-placeholder';
import { countDown, entryRow, percentage, remainingText, totalSeconds } from './waiting-time';

function enqueue(record: Recording, kind: 'rec' | 'import' = 'rec', options: EnqueueOptions = {}): void {
  const known = entryOf(record.id);
  const oldSummary = recordings.get(record.id)?.summary;
  if (known && !known.expiredAt) {
    // The user has seen its minutes, and has them made anew.
    if (known.areSeen) Object.assign(known, { areSeen: false, oldSummary });
    return saveEntries();
  }
  if (known) forget(known);
  const entry: PendingEntry = {
    recId: record.id,
    nativeId: options.nativeId ?? '',
    kind,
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
    oldSummary,
    ...(options.wantsSummary === false && { wantsSummary: false }),
  };
  addEntry(entry, options.draft);
  announceEntry(entry);
  void followEntry(entry);
}

async function open(recId: string): Promise<void> {
  const entry = entryOf(recId);
  if (!entry || entry.draftSeen || entry.state === 'done') return void (await openRecord(recId));
  // The progress is shown without loading the record.
  opened = recId;
  navigateTo('summary', recId);
}

/** The recording whose progress the summary view is to show, until that view takes it. */
let opened = '';

/**
 * Also takes a recording that the user has gone back to. Undefined if its minutes were finished, or another recording was
 * opened, while the view was loading.
 */
function takeOpened(recId = opened): { entry: PendingEntry; reached: PendingEvent } | undefined {
  const entry = recordingHere() === recId && entryOf(recId);
  opened = '';
  return entry ? { entry, reached: stepOf(entry) } : undefined;
}

/** The user sees the minutes of a recording. Then the end of its further processing is no news. */
function noteSeen(record: Recording): void {
  const entry = entryOf(record.id);
  const isNews = hasFinalMinutes(record) && stateOf(record) === 'summarizing' && record.summary !== entry?.oldSummary;
  if (!entry || entry.areSeen || !isNews) return;
  entry.areSeen = true;
  saveEntries();
  // On their own screen, this only tells screen readers.
  showReadyToast(record.id);
}

function rows(): PendingRow[] {
  const entries = pendingEntries().filter(({ recId }) => !recordings.isHidden(recId));
  return [...placeholderRows(), ...entries.map((entry) => entryRow(entry))];
}

function claimedNativeIds(): { [id: string]: 1 } {
  const ids = [...placeholderNativeIds(), ...pendingEntries().map(({ nativeId }) => nativeId)];
  return Object.fromEntries(ids.filter((id) => id).map((id) => [id, 1]));
}

/** Follows recordings until their minutes are ready. Published as `__kxPending`. */
export const pending = {
  enqueue,
  /** The native sessions that have an entry or an upload placeholder. */
  claimedNativeIds,
  has: (recId: string) => entryOf(recId) !== null,
  get: entryOf,
  list: () => [...pendingEntries()],
  rows,
  /** Adds the row between the end of a recording and its record's creation. Returns the function that removes it. */
  placeholder: putPlaceholder,
  /** Sends all waiting requests now. */
  kick: askNow,
  /** Opens a pending recording: its progress, or its minutes once a first version is readable. */
  open,
  takeOpened,
  noteSeen,
  /** The live captions of a pending recording. */
  draft: liveTextOf,
};

const published = {
  ...pending,
  /** Also removes the upload placeholder. Callers inside the bundle remove their own. */
  enqueue(record: Recording, kind: 'rec' | 'import' = 'rec', options: EnqueueOptions = {}): void {
    if (!record?.id) return;
    const taken = takePlaceholder(kind, options.nativeId);
    enqueue(record, kind === 'import' ? 'import' : 'rec', { ...options, nativeId: options.nativeId || taken });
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
  for (const entry of pendingEntries()) if (!entry.expiredAt) void followEntry(entry);
  on('record-hidden', ({ id }) => {
    const entry = entryOf(id);
    if (!entry) return;
    // An entry that is still followed ends when the service reports the deletion.
    if (entry.expiredAt) forget(entry);
    emit('pending-changed', { recId: id, state: 'gone' });
  });
  whenUserLeaves(() => {
    pendingEntries().forEach(leave);
    forgetEntries();
  });
}
