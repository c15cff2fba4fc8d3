import { timeOf, type Recording } from '../core';
import type { TaskRow } from './task-rows';

export type Entry = { at: number; record: Recording; task?: undefined } | { at: number; task: TaskRow; record?: undefined };

export interface Section {
  name: string;
  entries: Entry[];
}

/** Groups records and local work by day, newest first. Work whose record is already listed is left out. */
export function sectionsOf(records: Recording[], tasks: TaskRow[], now = new Date()): Section[] {
  const midnight = (daysAgo: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysAgo).getTime();
  const starts: [string, number][] = [['今天', midnight(0)], ['昨天', midnight(1)], ['本周', midnight(6)], ['更早', -Infinity]];
  const sections = starts.map(([name, start]) => ({ name, start, entries: [] as Entry[] }));
  const add = (entry: Entry) => {
    let place = 0;
    while (entry.at < sections[place]!.start) place++;
    sections[place]!.entries.push(entry);
  };

  for (const record of records) add({ at: timeOf(record), record });
  for (const task of tasks) {
    if (!task.replacedBy || !records.some(({ id }) => id === task.replacedBy)) add({ at: task.at ?? now.getTime(), task });
  }
  for (const { entries } of sections) entries.sort((one, other) => other.at - one.at);
  return sections.filter(({ entries }) => entries.length > 0);
}
