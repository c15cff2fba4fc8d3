import { stateOf, type Recording } from '../core';
import { pending } from '../pipeline';
import { hasRequestedResult } from './task-progress';
import { ERRORS, titleOf, type ImportTask } from './task';
import { changeTask } from './task-list';

// Once the service has created an import's record, the pending queue follows it.

/** Applies the service's answer to an upload or a retry. */
export function followWork(task: ImportTask, record: Recording): void {
  // From here on, a retry needs no file.
  changeTask(task, { recId: record.id, err: '', retryable: true });
  const state = stateOf(record);
  const unfinished = state !== 'done' || !hasRequestedResult(task, record);
  if (state === 'tr_failed') changeTask(task, { state: 'transcribe_failed', err: ERRORS.transcript });
  else if (unfinished) waitFor(task, record);
  else changeTask(task, { state: 'done', pct: 100 });
}

export function waitFor(task: ImportTask, record: Recording): void {
  if (!task.native) changeTask(task, { state: 'transcribing', err: '' });
  pending.enqueue({ ...record, title: titleOf(task.name), duration_sec: task.dur }, 'import', { wantsSummary: task.generateSummary });
}
