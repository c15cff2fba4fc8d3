import { kxConfirmDialog } from '../core';
import { removeRecording } from '../core/records/remove';
import { alertUser } from '../core/ui/alert-user';
import { pending, transcribeAgain } from '../pipeline';
import { setRetrying } from './list-screen';
import { closeRow } from './row-gestures';

export function runRecordAction(row: HTMLElement, button: HTMLButtonElement): void {
  const id = row.dataset.id!;
  if (button.dataset.act === 'rec-retry') void retry(id);
  if (button.dataset.act !== 'del') return;
  kxConfirmDialog({
    title: '删除这条录音？',
    body: '删除后无法恢复（包括转写、纪要、待办）。',
    okLabel: '删除',
    danger: true,
    onCancel: closeRow,
    onOk: () => deleteRecord(id, row),
  });
}

/** Has the service process a recording again, and follows its progress. */
export async function reprocessRecord(id: string): Promise<void> {
  pending.enqueue(await transcribeAgain(id));
}

async function retry(id: string): Promise<void> {
  setRetrying(id, true);
  try {
    await reprocessRecord(id);
  } catch {
    alertUser('这次没能重新整理，原音仍在，请稍后再试');
  } finally {
    setRetrying(id, false);
  }
}

/** As in row-gestures.css. */
const COLLAPSE_MS = 180;

function deleteRecord(id: string, row: HTMLElement): void {
  closeRow();
  row.inert = true;
  setTimeout(() => void removeRecording(id), COLLAPSE_MS);
}
