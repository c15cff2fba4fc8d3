/*
 * Puts pinning, deleting, exporting and editing of a recording on `App`. Pinning and deleting are
 * carried out here and report their outcome in a toast, while the other three come from
 * neighbouring modules. `installRecordActions` has to run before this code's operations can be
 * called there.
 */
import { App, define, kxConfirmDialog, recordings, type Recording } from '../../core';
import { API, send } from '../../net';
import { exportRecord } from '../export/export-record';
import { editRecord } from './edit-record';
import { editTranscript } from './edit-transcript';

declare module '../../core/app' {
  interface AppOperations {
    togglePin(id: string): Promise<void>;
    /** Asks first; afterwards the next recording of the list is the open one. */
    deleteRecord(record: Recording): void;
    exportRecord(id: string): Promise<void>;
    editRecord(record: Recording): void;
    _editTranscript(record: Recording): void;
  }
}

async function togglePin(id: string): Promise<void> {
  try {
    const { pinned } = await send<{ pinned?: boolean }>('POST', API.recordPin(id));
    App._toast(pinned ? '📌 已置顶' : '已取消置顶');
  } catch {
    App._toast('置顶失败');
    // No pin has changed, so the list isn't loaded again.
    return;
  }
  // The pin has been changed by now. A list that fails to load must not look like a failed pin, so
  // the error is dropped.
  await App.loadList().catch(() => undefined);
}

function deleteRecord(record: Recording): void {
  kxConfirmDialog({
    title: `确认删除「${record.title || '本条录音'}」？`,
    body: '删除后无法恢复（包括摘要、决策、待办、关系图谱、向量索引）。',
    okLabel: '删除',
    danger: true,
    // The deletion starts only from this callback, so `deleteRecord` itself returns before
    // anything is removed.
    onOk: () => void removeRecord(record.id),
  });
}

async function removeRecord(id: string): Promise<void> {
  App._toast((await recordings.remove(id)) ? '已删除' : '删除失败');
}

export function installRecordActions(): void {
  define({ togglePin, deleteRecord, exportRecord, editRecord, _editTranscript: editTranscript });
}
