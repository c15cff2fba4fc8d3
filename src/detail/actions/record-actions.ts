import { App, define, emit, kxConfirmDialog, type Recording } from '../../core';
import { API, readEnvelope, send } from '../../net';
import { imports } from '../../imports';
import { pending } from '../../pipeline';
import { editRecord } from './edit-record';
import { editTranscript } from './edit-transcript';
import { exportRecord } from './export-record';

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
    return;
  }
  await App.loadList().catch(() => undefined);
}

function deleteRecord(record: Recording): void {
  kxConfirmDialog({
    title: `确认删除「${record.title || '本条录音'}」？`,
    body: '删除后无法恢复（包括摘要、决策、待办、关系图谱、向量索引）。',
    okLabel: '删除',
    danger: true,
    onOk: () => void removeRecord(record.id),
  });
}

async function removeRecord(id: string): Promise<void> {
  try {
    const response = await fetch(API.record(id), { method: 'DELETE' });
    // Already gone, perhaps deleted on another device.
    if (response.status !== 404 && !(response.ok && (await readEnvelope(response)).ok)) throw new Error(`HTTP ${response.status}`);
  } catch {
    App._toast('删除失败');
    return;
  }
  App._toast('已删除');
  pending.drop(id);
  void imports.forgetByRecord(id).catch(() => undefined);
  openNeighbourOf(id);
  await App.loadList().catch(() => undefined);
}

function openNeighbourOf(id: string): void {
  const place = App.records.findIndex((record) => record.id === id);
  if (place >= 0) {
    App.records = App.records.filter((record) => record.id !== id);
    emit('records-changed');
  }
  if (App.activeRecord?.id !== id) return;
  const next = place < 0 ? undefined : (App.records[place] ?? App.records[place - 1]);
  App.activeRecord = next ?? null;
  App.activeId = next?.id ?? null;
  emit('record-changed', App.activeRecord);
  if (next) void App.setActive(next.id);
}

export function installRecordActions(): void {
  define({ togglePin, deleteRecord, exportRecord, editRecord, _editTranscript: editTranscript });
}
