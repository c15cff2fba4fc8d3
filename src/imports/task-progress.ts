import { hasMinutes, on, type Recording } from '../core';
import { track } from '../core/telemetry/track';
import { isComplete, pending } from '../pipeline';
import { ERRORS, projectUserState, type ImportTask } from './task';
import { changeTask, importTasks, removeTask, taskOfRecord } from './task-list';

// Applies the pending queue's events to the tasks of imports whose records the queue follows.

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

export const hasRequestedResult = (task: ImportTask, record: Recording) => !task.generateSummary || isComplete(record);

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
