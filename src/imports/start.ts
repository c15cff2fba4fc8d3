import { pending } from '../pipeline';
import { whenAvailable } from '../shell';
import { canShellImport } from './can-shell-import';
import { waitFor } from './follow-work';
import { dropUpload, hasFile, sendQueued } from './page-uploads';
import { addStaged } from './preflight';
import { mirrorShell, newNativeTask } from './shell-importer';
import { takeLeftBehind } from './stored-files';
import type { ImportTask } from './task';
import { addTask, changeTask, importTasks } from './task-list';

/** Goes on with what the ended page has left. */
export async function startImports(): Promise<void> {
  whenAvailable(() => canShellImport() || undefined, () => mirrorShell(addStaged));
  for (const task of importTasks()) if (isFollowed(task) && !pending.has(task.recId!)) waitFor(task, { id: task.recId! });
  showFollowedImports();
  await resumeUploads();
}

const isFollowed = ({ native, recId, state }: ImportTask) => !native && recId !== null && (state === 'transcribing' || state === 'summarizing');

/** The rows of a closed tab are gone; the recordings that it had begun are still being followed. */
function showFollowedImports(): void {
  for (const { recId, kind, title, local } of pending.rows()) {
    if (kind !== 'import' || local || importTasks().some((task) => task.recId === recId)) continue;
    addTask({ ...newNativeTask({ id: `imp_${recId}`, name: title, size: 0, mime: '' }), nativeId: '', native: false, recId, state: 'transcribing', sourceKind: 'file' });
  }
}

async function resumeUploads(): Promise<void> {
  for (const left of await takeLeftBehind()) {
    const task = importTasks().find(({ tid }) => tid === left.tid) ?? addTask(left);
    // Killed when the service had it already.
    if (task.recId) await dropUpload(task);
  }
  for (const task of importTasks().filter(isInterrupted)) {
    if (await hasFile(task)) changeTask(task, { state: 'queued', pct: 0 });
    else changeTask(task, { state: 'upload_failed', err: '刷新前上传失败', retryable: false });
  }
  await sendQueued();
}

/** Its upload had no answer yet. */
const isInterrupted = ({ native, recId, state }: ImportTask) => !native && recId === null && ['queued', 'uploading', 'transcribing'].includes(state);
