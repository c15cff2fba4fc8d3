import { timeOf, type Recording } from '../core';
import { byDay, type Day } from '../core/lists/by-day';
import type { TaskRow } from './task-rows';

export type Entry = { at: number; record: Recording; task?: undefined } | { at: number; task: TaskRow; record?: undefined };

/** Groups records and local work by day, newest first. Work whose record is already listed is left out. */
export function sectionsOf(records: Recording[], tasks: TaskRow[], now = new Date()): Day<Entry>[] {
  const entries: Entry[] = records.map((record) => ({ at: timeOf(record), record }));
  for (const task of tasks) {
    if (!task.replacedBy || !records.some(({ id }) => id === task.replacedBy)) entries.push({ at: task.at ?? now.getTime(), task });
  }
  entries.sort((one, other) => other.at - one.at);
  return byDay(entries, ({ at }) => at, now);
}
