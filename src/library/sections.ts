import { timeOf, type Recording } from '../core';
import { inBlocks } from '../core/lists/in-blocks';
import type { TaskRow } from './task-rows';

export type Entry = { at: number; record: Recording; task?: undefined } | { at: number; task: TaskRow; record?: undefined };

/** Rows per block. Smaller blocks appear at nearly every frame of a scroll; larger ones delay the frame. */
export const BLOCK_SIZE = 16;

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

/** Rows per group. At every frame the browser checks each block, except in groups that are off screen. */
const GROUP_SIZE = 12 * BLOCK_SIZE;

interface GroupedSection {
  name: string;
  count: number;
  groups: Entry[][];
}

/** The list, split into groups. Mostly a single recording has changed: all other groups stay the same objects, and aren't redrawn. */
export class GroupedList {
  private records: Recording[] = [];
  private tasks: TaskRow[] = [];
  private day = '';
  private sections: GroupedSection[] = [];

  of(records: Recording[], tasks: TaskRow[]): GroupedSection[] {
    const day = new Date().toDateString();
    const changes = day === this.day && tasks === this.tasks ? changedBetween(this.records, records) : undefined;
    if (changes) for (const change of changes) this.replace(change);
    else
      this.sections = sectionsOf(records, tasks).map(({ name, entries }) => ({
        name,
        count: entries.length,
        groups: inBlocks(entries, GROUP_SIZE),
      }));
    Object.assign(this, { records, tasks, day });
    return this.sections;
  }

  private replace([before, record]: [Recording, Recording]): void {
    for (const { groups } of this.sections) {
      const place = groups.findIndex((entries) => entries.some((entry) => entry.record === before));
      if (place < 0) continue;
      groups[place] = groups[place]!.map((entry) => (entry.record === before ? { at: entry.at, record } : entry));
      return;
    }
  }
}

/** Pairs of old and new copies of changed recordings. Undefined if the order has changed too. */
function changedBetween(before: Recording[], now: Recording[]): [Recording, Recording][] | undefined {
  if (before.length !== now.length) return undefined;
  const changes: [Recording, Recording][] = [];
  for (let place = 0; place < now.length; place++) {
    const [old, record] = [before[place]!, now[place]!];
    if (old === record) continue;
    if (old.id !== record.id || timeOf(old) !== timeOf(record)) return undefined;
    changes.push([old, record]);
  }
  return changes;
}
