export interface Day<Entry> {
  name: string;
  entries: Entry[];
}

/** Groups entries by the day of their time in ms, in their order. Days without an entry are left out. */
export function byDay<Entry>(entries: Entry[], timeOf: (entry: Entry) => number, now = new Date()): Day<Entry>[] {
  const midnight = (daysAgo: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysAgo).getTime();
  const starts: [name: string, start: number][] = [['今天', midnight(0)], ['昨天', midnight(1)], ['本周', midnight(6)], ['更早', -Infinity]];
  const days = starts.map(([name, start]) => ({ name, start, entries: [] as Entry[] }));
  for (const entry of entries) days.find(({ start }) => timeOf(entry) >= start)!.entries.push(entry);
  return days.filter((day) => day.entries.length > 0);
}
