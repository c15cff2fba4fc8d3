import { announce, clipped, define, kxConfirmDialog, recordings, toast, withLoaderBar, type Recording } from '../../core';
import { fetched } from '../../core/legacy';
import { recordingHere } from '../../core/places/place';
import { removeRecording } from '../../core/records/remove';
import { exportRecord } from '../export/export-record';
import { editTranscript } from './edit-transcript';

declare module '../../core/app' {
  interface AppOperations {
    togglePin(id: string): Promise<void>;
    /** Asks for confirmation; afterwards the next recording of the list is opened. */
    deleteRecord(record: Recording): void;
    exportRecord(id: string): Promise<void>;
    /** Edits title, summary, tags, people and topics. */
    editRecord(record: Recording): Promise<void>;
    _editTranscript(record: Recording): void;
  }
}

function deleteRecord(record: Recording): void {
  kxConfirmDialog({
    title: `确认删除「${record.title || '本条录音'}」？`,
    body: '删除后无法恢复（包括摘要、决策、待办、关系图谱、向量索引）。',
    okLabel: '删除',
    danger: true,
    onOk: () => void removeRecord(record),
  });
}

async function removeRecord({ id, title }: Recording): Promise<void> {
  // With its name, because the next recording is on the screen already.
  if (!(await withLoaderBar(`正在删除「${clipped(title || '本条录音', 12)}」`, removeRecording(id)))) return;
  toast('已删除');
  // The next recording has taken its place, under a heading that may have the focus already: no screen reader reads it again.
  const next = recordings.get(recordingHere() ?? '');
  if (next?.title) announce(next.title);
}

export function installOperations(): void {
  define({
    togglePin: fetched(() => import('../legacy/pin').then(({ togglePin }) => togglePin)),
    deleteRecord,
    exportRecord,
    editRecord: fetched(() => import('../legacy/edit-record').then(({ editRecord }) => editRecord)),
    _editTranscript: editTranscript,
  });
}
