import { hasMinutes, on, stateOf, type Recording } from '../core';
import { track } from '../core/telemetry/track';
import { isComplete, pending } from '../pipeline';
import { ERRORS, projectUserState, titleOf, type ImportTask } from './task';
import { changeTask, importTasks, removeTask, taskOfRecord } from './task-list';

// Once the service has created the record, the pending queue follows it, over restarts too. An import's row only
// shows what the queue announces.

/** Takes over the service's answer to an upload or to a retry. */
export function followWork(task: ImportTask, record: Recording): void {
  changeTask(task, { recId: record.id, err: '' });
  const state = stateOf(record);
  const unfinished = state !== 'done' || !hasWhatWasWanted(task, record);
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
    // An entry without a record is "done" only until the first look at it.
    const isDone = state === 'done' && data;
    // The shell tells the state of its own tasks, but may lose sight of one that the service then finishes.
    if (task.native && !(isDone && hasWhatWasWanted(task, data))) return;
    if (isDone) finish(task, data);
    else if (state === 'tr_failed') changeTask(task, { state: 'transcribe_failed', err: ERRORS.transcript });
    else if (state === 'transcribing' || state === 'summarizing') changeTask(task, { state, pct: pct ?? task.pct });
    // Left the queue without an end: the record was deleted.
    else if (state === 'gone' && isWorking(task)) removeTask(task);
  });
}

const hasWhatWasWanted = (task: ImportTask, record: Recording) => !task.generateSummary || isComplete(record);

function finish(task: ImportTask, record: Recording): void {
  if (pending.get(record.id)?.tries) track('import', hasMinutes(record) ? 'summary_retry_ok' : 'summary_retry_failed', { record_id: record.id });
  if (hasWhatWasWanted(task, record)) changeTask(task, { state: 'done', pct: 100, err: '' });
  else changeTask(task, { state: 'summary_failed', err: ERRORS.minutes });
}

const isWorking = (task: ImportTask) => projectUserState(task) === 'processing';

function failExpired(): void {
  for (const task of importTasks().filter(isWorking)) {
    if (task.recId && pending.get(task.recId)?.expiredAt) changeTask(task, { state: 'summary_failed', err: ERRORS.late });
  }
}
