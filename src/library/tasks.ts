import { App, latest } from '../core';
import { imports } from '../imports';
import { isOwnerless, offlineQueue, pending, recoverableRecordings, type OfflineItemSummary } from '../pipeline';
import { injected, type RecoverableSession } from '../shell';
import { contributedRows } from './contributions';
import { importRow, offlineRow, ownerlessRow, pendingRow, recoverRow, type TaskRow } from './task-rows';

/** What the device's own stores hold; reading them takes a moment, so only their own changes do it. */
let sessions: RecoverableSession[] = [];
/** Of these, what waits in the offline queue has its row there. */
let queued = new Set<string>();
let unsent: OfflineItemSummary[] = [];

/** All local work, as it stands now. */
export function taskRows(): TaskRow[] {
  const claimed = pending.claimedNativeIds();
  const titleOf = (id: string) => sessions.find((session) => session.id === id)?.title;
  return [
    // Some shells also list the one that runs.
    ...sessions
      .filter(({ id }) => !claimed[id] && !queued.has(id) && id !== App._nativeId)
      .map((session) =>
        isOwnerless(session.id)
          ? ownerlessRow(session, Date.now())
          : recoverRow(session, Date.now(), injected()?.discardRecording !== undefined),
      ),
    // While it is still being ended, or sent anew, its placeholder stands for it.
    ...unsent.filter(({ nativeId }) => !claimed[nativeId]).map((item) => offlineRow(item, navigator.onLine)),
    ...imports.tasks().filter(({ userState }) => userState !== 'done').map(importRow),
    // An import has a row of its own.
    ...pending.rows().filter(({ kind }) => kind !== 'import').map((row) => pendingRow(row, titleOf(row.nativeId))),
    ...contributedRows(),
  ];
}

const reading = latest();

/** Reads the device's stores again. */
export async function readDevice(): Promise<void> {
  const isNewest = reading.begin();
  const [summary, waiting, recoverable] = await Promise.all([
    offlineQueue.summary(),
    offlineQueue.nativeIds().catch(() => queued),
    recoverableRecordings(),
  ]);
  if (!isNewest()) return;
  unsent = summary.items;
  queued = waiting;
  sessions = recoverable;
}
