import { hasWords, recordings, type Recording } from '../core';
import { isComplete } from '../pipeline';
import { projectUserState, type ImportTask } from './task';
import { changeTask, importTasks } from './task-list';

/** Ends failed imports whose recording has got what was missing, by a retry on its own screen or on another device. */
export function endMended(): void {
  for (const task of importTasks().filter((one) => projectUserState(one) === 'failed')) {
    const record = recordings.get(task.recId ?? '');
    if (record && isMended(task, record)) changeTask(task, { state: 'done', pct: 100, err: '' });
  }
}

const isMended = ({ state, generateSummary }: ImportTask, record: Recording) =>
  state === 'transcribe_failed' || !generateSummary ? hasWords(record) : isComplete(record);
