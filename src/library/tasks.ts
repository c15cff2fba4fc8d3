import { App, latest } from '../core';
import { imports } from '../imports';
import { isOwnerless, pending, recoverableRecordings, uploadQueue, type QueuedUploadSummary } from '../pipeline';
import { injected, type RecoverableSession } from '../shell';
import { contributedRows } from './contributions';
import { importRow, uploadRow, ownerlessRow, pendingRow, recoverRow, type TaskRow } from './task-rows';

/** The content of the device's stores. Reading them is slow, so that happens only after they have changed. */
let sessions: RecoverableSession[] = [];
/** The sessions in the upload queue, which have their row there. */
let queued = new Set<string>();
let unsent: QueuedUploadSummary[] = [];

/** The rows of all local work. */
export function taskRows(): TaskRow[] {
  const claimed = pending.claimedNativeIds();
  const titleOf = (id: string) => sessions.find((session) => session.id === id)?.title;
  return [
    // Some shells list the running recording too.
    ...sessions
      .filter(({ id }) => !claimed[id] && !queued.has(id) && id !== App._nativeId)
      .map((session) =>
        isOwnerless(session.id)
          ? ownerlessRow(session, Date.now())
          : recoverRow(session, Date.now(), injected.has('discardRecording')),
      ),
    // A placeholder represents a recording that is being finished or sent again.
    ...unsent.filter(({ nativeId }) => !claimed[nativeId]).map((item) => uploadRow(item, navigator.onLine)),
    ...imports.tasks().filter(({ userState }) => userState !== 'done').map(importRow),
    // Imports have their own rows.
    ...pending.rows().filter(({ kind }) => kind !== 'import').map((row) => pendingRow(row, titleOf(row.nativeId))),
    ...contributedRows(),
  ];
}

const reading = latest();

/** Reads the device's stores. */
export async function readDevice(): Promise<void> {
  const isNewest = reading.begin();
  const [summary, waiting, recoverable] = await Promise.all([
    uploadQueue.summary(),
    uploadQueue.nativeIds().catch(() => queued),
    recoverableRecordings(),
  ]);
  if (!isNewest()) return;
  // An earlier version has queued the same recording several times. The last entry is the one that stays.
  const items = new Map(summary.items.map((item) => [item.nativeId || item.id, item]));
  // One that was interrupted is queued days later: the shell knows when it was made.
  const startOf = new Map(recoverable.map(({ id, startedAt }) => [id, startedAt]));
  unsent = [...items.values()].map((item) => ({ ...item, createdAt: startOf.get(item.nativeId) || item.createdAt }));
  queued = waiting;
  sessions = recoverable;
}
