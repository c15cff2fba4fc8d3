import { firstAnswers, on } from '../core';
import { onReturn } from '../core/moments/on-return';
import { listedUnder } from '../core/records/listed-under';
import { pending } from '../pipeline';
import { whenAvailable } from '../shell';
import { canShellImport } from './can-shell-import';
import { followWork, waitFor } from './follow-work';
import { fileOf, isChosenHere } from './held-files';
import { dropUpload, goOnSending, sendAfterPause, sendDue, sendQueued } from './page-uploads';
import { addStaged } from './preflight';
import { publishMore } from './published';
import { cancelAllOfDeleted, mirrorShell, newNativeTask } from './shell-importer';
import { dropFilesOfDeleted, isElsewhere, takeLeftBehind } from './stored-files';
import type { ImportTask } from './task';
import { addTask, changeTask, importTasks, removeTask } from './task-list';

/** Goes on with what the ended page has left. */
export async function startImports(): Promise<void> {
  publishMore();
  void dropFilesOfDeleted();
  whenAvailable(() => canShellImport() || undefined, () => {
    // The next start tries again.
    cancelAllOfDeleted().catch(() => undefined);
    mirrorShell(addStaged);
  });
  for (const task of importTasks()) if (isFollowed(task) && !pending.has(task.recId!)) waitFor(task, { id: task.recId! });
  showFollowedImports();
  await resumeUploads();
  onReturn(async () => {
    await takeOver();
    goOnSending();
  });
  // Whoever signs in again while something keeps this page has a new list.
  on('records-changed', () => {
    takeListed();
    sendAfterPause();
  });
  setInterval(sendDue, LOOK_MS);
}

const LOOK_MS = 60_000;

const isFollowed = ({ native, recId, state }: ImportTask) => !native && recId !== null && (state === 'transcribing' || state === 'summarizing');

/** The rows of a closed tab are gone; the recordings that it had begun are still being followed. */
function showFollowedImports(): void {
  for (const { recId, kind, title, local } of pending.rows()) {
    if (kind !== 'import' || local || importTasks().some((task) => task.recId === recId)) continue;
    addTask({
      ...newNativeTask({ id: `imp_${recId}`, name: title, size: 0, mime: '' }),
      nativeId: '', native: false, recId, state: 'transcribing', sourceKind: 'file', generateSummary: pending.get(recId)?.wantsSummary !== false,
    });
  }
}

/** Imports of pages that are gone, also of a tab that was closed since this one began. */
async function takeOver(): Promise<void> {
  for (const left of await takeLeftBehind()) {
    const task = importTasks().find(({ tid }) => tid === left.tid) ?? addTask(left);
    // Killed when the service had it already.
    if (task.recId) await dropUpload(task);
    // When it was asked before, the disk didn't answer.
    else if (!task.retryable) changeTask(task, { state: 'queued', pct: 0, err: '', retryable: true });
  }
}

async function resumeUploads(): Promise<void> {
  await takeOver();
  for (const task of importTasks().filter((one) => isUnsent(one) && !isChosenHere(one))) {
    if (await isElsewhere(task.tid)) removeTask(task);
    else if (task.state !== 'upload_failed') await goOn(task);
  }
  await sendQueued();
}

/** The service has no recording of it, as far as this tab knows. */
const isUnsent = ({ native, recId }: ImportTask) => !native && recId === null;

function takeListed(): void {
  for (const task of importTasks().filter((one) => isUnsent(one) && RESTING.includes(one.state))) {
    const record = listedUnder(task.clientRef);
    if (!record) continue;
    followWork(task, record);
    void dropUpload(task);
  }
}

const RESTING: ImportTask['state'][] = ['queued', 'waiting_network', 'upload_failed'];

async function goOn(task: ImportTask): Promise<void> {
  if (await fileOf(task)) return changeTask(task, { state: 'queued', pct: 0 });
  // Another page may have sent it while this tab was closed.
  await firstAnswers;
  const record = listedUnder(task.clientRef);
  if (record) followWork(task, record);
  else changeTask(task, { state: 'upload_failed', err: '刷新前上传失败', retryable: false });
}
