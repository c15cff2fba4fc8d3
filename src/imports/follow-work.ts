import { hasMinutes, on, stateOf, type Recording } from '../core';
import { track } from '../core/telemetry/track';
import { isComplete, pending } from '../pipeline';
import { ERRORS, projectUserState, titleOf, type ImportTask } from './task';
import { changeTask, importTasks, removeTask, taskOfRecord } from './task-list';

// Once the service has created an import's record, the pending queue follows it. These functions apply the queue's events to
// the import's task.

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

export function installFollowing(): void {
  on('pending-changed', ({ recId, state, pct, data, expired }) => {
    if (expired) failExpired();
    const task = taskOfRecord(recId);
    if (!task) return;
    // "done" without a record is only the state before the first answer.
    const isDone = state === 'done' && data;
    // The shell reports the states of its own tasks, but may miss the end of one.
    if (task.native && !(isDone && hasRequestedResult(task, data))) return;
    if (isDone) finish(task, data);
    else if (state === 'tr_failed') changeTask(task, { state: 'transcribe_failed', err: ERRORS.transcript });
    else if (state === 'transcribing' || state === 'summarizing') changeTask(task, { state, pct: pct ?? task.pct });
    // "gone" without a result: the record was deleted.
    else if (state === 'gone' && isWorking(task)) removeTask(task);
  });
}

const hasRequestedResult = (task: ImportTask, record: Recording) => !task.generateSummary || isComplete(record);

function finish(task: ImportTask, record: Recording): void {
  const event = hasMinutes(record) ? 'summary_retry_ok' : 'summary_retry_failed';
  if (pending.get(record.id)?.tries) track('import', event, { record_id: record.id });
  if (hasRequestedResult(task, record)) changeTask(task, { state: 'done', pct: 100, err: '' });
  else changeTask(task, { state: 'summary_failed', err: ERRORS.minutes });
}

const isWorking = (task: ImportTask) => projectUserState(task) === 'processing';

function failExpired(): void {
  for (const task of importTasks().filter(isWorking)) {
    if (task.recId && pending.get(task.recId)?.expiredAt) changeTask(task, { state: 'summary_failed', err: ERRORS.late });
  }
}
