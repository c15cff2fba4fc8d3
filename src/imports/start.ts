import { firstAnswers, on } from '../core';
import { onReturn } from '../core/moments/on-return';
import { listedUnder } from '../core/records/listed-under';
import { pending } from '../pipeline';
import { whenAvailable } from '../shell';
import { canShellImport } from './can-shell-import';
import { endMended } from './end-mended';
import { followWork, waitFor } from './follow-work';
import { fileOf, isChosenHere } from './held-files';
import { dropUpload, newPageTask, resumeSending, sendAfterPause, sendDue, sendQueued } from './page-uploads';
import { addStaged } from './preflight';
import { publishMore } from './published';
import { cancelAllOfDeleted, mirrorShell } from './shell-importer';
import { dropFilesOfDeleted, isElsewhere, takeLeftBehind } from './stored-files';
import { ERRORS, type ImportTask } from './task';
import { addTask, changeTask, importTasks, removeTask } from './task-list';

/** Continues the imports of ended pages, and starts all regular checks. */
export async function startImports(): Promise<void> {
  publishMore();
  void dropFilesOfDeleted();
  whenAvailable(canShellImport, () => {
    // After a failure, the next start tries again.
    cancelAllOfDeleted().catch(() => undefined);
    mirrorShell(addStaged);
  });
  for (const task of importTasks()) if (isFollowed(task) && !pending.has(task.recId!)) waitFor(task, { id: task.recId! });
  showFollowedImports();
  await resumeUploads();
  onReturn(async () => {
    await adoptLeftBehind();
    resumeSending();
  });
  // A new sign-in also loads a new list.
  on('records-changed', () => {
    adoptListedRecords();
    sendAfterPause();
  });
  on('records-changed', endMended);
  // The shell may report a failure long after the recording was mended.
  on('imports-changed', endMended);
  // The first list may have come before.
  adoptListedRecords();
  endMended();
  // The first time soon: the app may only be open for seconds.
  setTimeout(sendDue, FIRST_DUE_MS);
  setInterval(sendDue, SEND_DUE_MS);
}

const FIRST_DUE_MS = 5000;
const SEND_DUE_MS = 60_000;

const isFollowed = ({ native, recId, state }: ImportTask) =>
  !native && recId !== null && (state === 'transcribing' || state === 'summarizing');

/** Adds tasks for the recordings of a closed tab, which the pending queue still follows. */
function showFollowedImports(): void {
  for (const { recId, kind, title, local } of pending.rows()) {
    if (kind !== 'import' || local || importTasks().some((task) => task.recId === recId)) continue;
    addTask({
      ...newPageTask(title),
      recId,
      state: 'transcribing',
      generateSummary: pending.get(recId)?.wantsSummary !== false,
    });
  }
}

/** Takes over the imports of ended pages, which may have ended after the start of this one. */
async function adoptLeftBehind(): Promise<void> {
  for (const left of await takeLeftBehind()) {
    const task = importTasks().find(({ tid }) => tid === left.tid) ?? addTask(left);
    // The page was killed after the upload.
    if (task.recId) await dropUpload(task);
    // The task was given up because the disk didn't answer, and now it has.
    else if (!task.retryable) changeTask(task, { state: 'queued', pct: 0, err: '', retryable: true });
  }
}

async function resumeUploads(): Promise<void> {
  await adoptLeftBehind();
  for (const task of importTasks().filter((one) => isUnsent(one) && !isChosenHere(one))) {
    if (await isElsewhere(task.tid)) removeTask(task);
    else if (task.state !== 'upload_failed') await resumeUpload(task);
    // It waits for its retry, which needs the file. If it has a record, the list will tell.
    else if (task.retryable && !(await fileOf(task))) changeTask(task, { err: ERRORS.fileGone, retryable: false, nextRetryAt: 0 });
  }
  // Not awaited: the list may name the records of failed uploads long before the last file is sent.
  void sendQueued();
}

/** This tab knows of no record for the import. */
const isUnsent = ({ native, recId }: ImportTask) => !native && recId === null;

function adoptListedRecords(): void {
  for (const task of importTasks().filter((one) => isUnsent(one) && RESTING.includes(one.state))) {
    const record = listedUnder(task.clientRef);
    if (!record) continue;
    followWork(task, record);
    void dropUpload(task);
  }
}

const RESTING: ImportTask['state'][] = ['queued', 'waiting_network', 'upload_failed'];

async function resumeUpload(task: ImportTask): Promise<void> {
  if (await fileOf(task)) return changeTask(task, { state: 'queued', pct: 0 });
  // The file is gone. Another page may have uploaded it while this tab was closed.
  await firstAnswers;
  const record = listedUnder(task.clientRef);
  if (record) followWork(task, record);
  else changeTask(task, { state: 'upload_failed', err: '刷新前上传失败', retryable: false });
}
