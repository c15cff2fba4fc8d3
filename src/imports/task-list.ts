import { emit } from '../core';
import { whenUserLeaves } from '../net';
import { ownCheck, recordingOwner, UNKNOWN } from '../pipeline';
import type { ImportTask } from './task';

declare module '../core/events' {
  interface AppEvents {
    'imports-changed': void;
    /** The user has confirmed an import. */
    'import-begun': void;
  }
}

// All imports of this tab, oldest first. They are stored for the life of the tab. Those of other users stay hidden until their
// owner signs in again.

const STORED = 'kx_import_tasks_v1';

let tasks: ImportTask[] = restore();

function restore(): ImportTask[] {
  try {
    const stored = JSON.parse(sessionStorage.getItem(STORED) ?? '[]') as ImportTask[];
    // Earlier versions noted no owner.
    const owner = recordingOwner();
    return stored.map((task) => ({ owner, ...task }));
  } catch {
    return [];
  }
}

/** The imports of the present user. */
export function importTasks(): readonly ImportTask[] {
  const isMine = ownCheck();
  return tasks.filter(({ owner }) => isMine(owner));
}

/** The imports with an unknown owner. */
export const ownerlessTasks = () => tasks.filter(({ owner }) => owner === UNKNOWN);

/** False once the task was removed. */
export const isListed = (task: ImportTask) => tasks.includes(task);

export const taskOfRecord = (recId?: string) => importTasks().find((task) => recId && task.recId === recId);

export function addTask(task: ImportTask): ImportTask {
  tasks.push(task);
  changed();
  return task;
}

/** Changes a task and announces that. A removed task isn't listed again. */
export function changeTask(task: ImportTask, change: Partial<ImportTask>): void {
  const differs = Object.entries(change).some(([field, value]) => task[field as keyof ImportTask] !== value);
  if (!differs) return;
  Object.assign(task, change);
  changed();
}

export function removeTask(task: ImportTask): void {
  if (!isListed(task)) return;
  tasks = tasks.filter((one) => one !== task);
  changed();
}

whenUserLeaves((deleted) => {
  tasks = tasks.filter(({ owner }) => !deleted || owner !== deleted);
  changed();
});

let willAnnounce = false;

/** Stores and announces all changes of one turn together: the shell's list may add hundreds of tasks at once. */
function changed(): void {
  if (!willAnnounce) queueMicrotask(storeAndAnnounce);
  willAnnounce = true;
}

function storeAndAnnounce(): void {
  willAnnounce = false;
  try {
    sessionStorage.setItem(STORED, JSON.stringify(tasks));
  } catch {
    // A failure only means that the tasks don't outlive a reload.
  }
  emit('imports-changed');
  window.dispatchEvent(new CustomEvent('kx-import-task-change', { detail: { count: importTasks().length } }));
}
