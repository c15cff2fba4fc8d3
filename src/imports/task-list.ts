import { emit } from '../core';
import { whenUserLeaves } from '../net';
import { ownCheck, UNKNOWN } from '../pipeline';
import type { ImportTask } from './task';

declare module '../core/events' {
  interface AppEvents {
    'imports-changed': void;
  }
}

// All imports of this tab, oldest first. Their rows outlive a reload. Those of another person who has used it wait
// until that person is back.

const STORED = 'kx_import_tasks_v1';

let tasks: ImportTask[] = restore();

function restore(): ImportTask[] {
  try {
    const stored = JSON.parse(sessionStorage.getItem(STORED) ?? '[]') as ImportTask[];
    return Array.isArray(stored) ? stored.filter((task) => task?.tid) : [];
  } catch {
    return [];
  }
}

/** Those of the person who is signed in. */
export function importTasks(): readonly ImportTask[] {
  const isMine = ownCheck();
  return tasks.filter(({ owner }) => isMine(owner));
}

/** Those that may be anybody's. */
export const ownerlessTasks = () => tasks.filter(({ owner }) => owner === UNKNOWN);

/** False once it was removed. */
export const isListed = (task: ImportTask) => tasks.includes(task);

export const taskOfRecord = (recId?: string) => importTasks().find((task) => recId && task.recId === recId);

export function addTask(task: ImportTask): ImportTask {
  tasks.push(task);
  changed();
  return task;
}

/** The one way in which a task changes. A task that was removed meanwhile stays removed. */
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

let isTelling = false;

/** The shell brings along all imports of months at once: they are stored and told of together, before anything else happens. */
function changed(): void {
  if (!isTelling) queueMicrotask(tell);
  isTelling = true;
}

function tell(): void {
  isTelling = false;
  try {
    sessionStorage.setItem(STORED, JSON.stringify(tasks));
  } catch {
    // the rows only don't outlive the page then
  }
  emit('imports-changed');
  window.dispatchEvent(new CustomEvent('kx-import-task-change', { detail: { count: importTasks().length } }));
}
