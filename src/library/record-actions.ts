import { App, kxConfirmDialog, telemetry } from '../core';
import { API } from '../net';
import { imports } from '../imports';
import { pending, reprocess } from '../pipeline';
import { browse, currentList, setDeleted } from './list-screen';
import { refreshRecord } from './refresh-record';
import { closeRow } from './row-gestures';

export function runRecordAction(row: HTMLElement, button: HTMLButtonElement): void {
  const id = row.dataset.id!;
  if (button.dataset.act === 'rec-retry') void retry(id, button);
  if (button.dataset.act !== 'del') return;
  kxConfirmDialog({
    title: '删除这条录音？',
    body: '删除后无法恢复（包括转写、纪要、待办）。',
    okLabel: '删除',
    danger: true,
    onCancel: closeRow,
    onOk: () => void deleteRecord(id, row),
  });
}

async function retry(id: string, button: HTMLButtonElement): Promise<void> {
  button.disabled = true;
  button.textContent = '重试中';
  try {
    pending.enqueue(await reprocess(id, 'everything'));
  } catch {
    button.disabled = false;
    button.textContent = '重试';
    alert('这次没能重新整理，原音仍在，请稍后再试');
    return;
  }
  await refreshRecord(id);
}

const ATTEMPTS = 4;

/** Takes a recording off the screen at once, then deletes it; it comes back when the service goes on refusing. */
async function deleteRecord(id: string, row: HTMLElement): Promise<void> {
  closeRow();
  row.inert = true;
  const collapse = row.animate([{ height: `${row.offsetHeight}px` }, { height: 0, opacity: 0 }], { duration: 180, easing: 'ease-out', fill: 'forwards' });
  const hidden = collapse.finished.then(() => setDeleted(id, true));
  pending.drop(id);
  void imports.forgetByRecord(id);
  App.records = App.records.filter((record) => record.id !== id);

  const deleted = await sendDelete(id);
  if (deleted) {
    browse.remove(id);
    currentList()?.remove(id);
  } else {
    telemetry('record_delete_giveup', 'warn', '删除重试三次未成', { id });
    // Behind other apps the row may still be collapsing.
    await hidden;
    setDeleted(id, false);
  }
  await App.loadList().catch(() => undefined);
}

async function sendDelete(id: string): Promise<boolean> {
  for (let attempt = 1; ; attempt++) {
    const response = await fetch(API.record(id), { method: 'DELETE' }).catch(() => null);
    // Gone already is as good as deleted.
    if (response?.ok || response?.status === 404) return true;
    if (attempt === ATTEMPTS) return false;
    await new Promise((resolve) => setTimeout(resolve, 1500 * attempt));
  }
}
