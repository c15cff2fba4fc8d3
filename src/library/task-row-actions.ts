import { activeView, App, hasOverlay, toast } from '../core';
import type { ConfirmDialogOptions } from '../core/ui/confirm-dialog';
import { confirmed } from '../core/ui/confirmed';
import { imports, type ImportAction, type ImportTaskView } from '../imports';
import { claimNative, discardNative, pending, uploadQueue, type QueuedUploadSummary } from '../pipeline';
import { recoverByHand } from '../recording';
import { injected, type RecoverableSession } from '../shell';
import { exportNative, exportQueued } from './export-sound';
import type { TaskRow } from './task-rows';

/** Runs an action of a row of local work. Resolves when the rows should be read again. */
export async function runTaskAction(row: TaskRow, action: string): Promise<void> {
  switch (row.kind) {
    case 'pending':
      return pending.open(row.recId);
    case 'contributed':
      return void (await row.run?.());
    case 'import':
      return actOnImport(
        row.task,
        action === 'remove' || (action === 'retry' && row.task.isOwnerless)
          ? action
          : await explainFailure(row.task),
      );
    case 'upload':
      if (action === 'retry') return uploadQueue.sendNow(row.item.id);
      if (action === 'export-local') return exportQueued(row.item);
      return action === 'delete' ? deleteFromDevice(row.item, row.made) : leaveQueue(row.item);
    case 'recover':
      if (action === 'delete') return void ((await confirmedDeletion()) && (await discard(row.session.id)));
      return action === 'recover' ? recover(row.session, row.title) : exportNative(row.session);
  }
}

async function recover(session: RecoverableSession, title: string): Promise<void> {
  claimNative(session.id);
  // The shell takes minutes to recover an hour of audio: until then, a placeholder is shown.
  const removePlaceholder = pending.placeholder({ title, nativeId: session.id });
  try {
    // A finished file only needs to be uploaded.
    if (session.state === 'ready') await App._uploadNative(session.id, session.durationSec ?? 0, session);
    else await recoverByHand(session);
  } finally {
    removePlaceholder();
  }
}

/** Code for a tap may come late: a question would then seem to be about the recording that has been opened meanwhile. */
const isListSeen = () => activeView() === 'rec' && !hasOverlay();

const agreed = async (options: ConfirmDialogOptions) => isListSeen() && confirmed(options);

/** `about` tells which recording is deleted: all that were never uploaded have the same title. */
const confirmedDeletion = (about = '') => agreed({
  title: '删除这段本机录音？',
  body: `${about}删除后无法恢复，尚未上传的原音也会从本机移除。`,
  cancelLabel: '保留录音',
  okLabel: '确认删除',
  danger: true,
});

async function explainFailure(task: ImportTaskView): Promise<ImportAction | undefined> {
  const { showImportFailure } = await import('./import-failure-sheet');
  return isListSeen() ? showImportFailure(task) : undefined;
}

async function actOnImport({ tid, sourceKind, recId }: ImportTaskView, action?: ImportAction): Promise<void> {
  // An imported file still exists elsewhere. The card deletes its copy after the transfer.
  const isOnlyCopy = sourceKind === 'pen' && !recId;
  if (action && (action !== 'remove' || !isOnlyCopy || (await confirmedDeletion()))) await imports.act(tid, action);
}

/** False if the shell couldn't delete it. A shell without that function counts as success. */
async function discard(nativeId: string): Promise<boolean> {
  const isGone = !injected.has('discardRecording') || (await discardNative(nativeId));
  if (!isGone) toast('删除失败');
  return isGone;
}

async function deleteFromDevice({ id, type, nativeId }: QueuedUploadSummary, made: TaskRow['made']): Promise<void> {
  if (!(await confirmedDeletion(`${[made?.when, made?.length].filter(Boolean).join(' · ')}\n`))) return;
  // The queue keeps its entry as long as the shell has the audio.
  if (type !== 'native' || !nativeId || (await discard(nativeId))) await uploadQueue.delete(id);
}

async function leaveQueue({ id }: QueuedUploadSummary): Promise<void> {
  const sure = await agreed({
    title: '移出队列？',
    body: '原音仍在本机录音库，之后可再次上传',
    cancelLabel: '继续等待',
    okLabel: '移出队列',
  });
  if (sure) await uploadQueue.cancel(id);
}
