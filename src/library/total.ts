import { App, latest, timeOf } from '../core';
import { FIRST_API, read, whenUserLeaves } from '../net';
import type { PagedList } from './paged-list';

const WEEK_MS = 7 * 86_400_000;

interface Stats {
  total_records?: number;
  total?: number;
  records?: number;
  week_records?: number;
  recent_7d_records?: number;
}

/** The service's counts. */
let counted: [total: number, week?: number] | undefined;
const counting = latest();

/** 共 12 段 · 近 7 天 3 段. Counts the loaded recordings until the service has replied. */
export function totalLine({ ended, records }: PagedList): string {
  const [total, week] = counted ?? [
    // `_recTotal` includes archived translations, which this list leaves out.
    ended ? records.length : App._recTotal,
    records.filter((record) => Date.now() - timeOf(record) < WEEK_MS).length,
  ];
  if (total === null) return '';
  return `共 ${total} 段${week === undefined ? '' : ` · 近 7 天 ${week} 段`}`;
}

/** False if the service didn't reply. */
export async function countAgain(): Promise<boolean> {
  const isNewest = counting.begin();
  const data = await read<Stats>(FIRST_API.stats).catch(() => undefined);
  if (data && isNewest())
    counted = [data.total_records ?? data.total ?? data.records ?? App.records.length, data.week_records ?? data.recent_7d_records];
  return data !== undefined;
}

whenUserLeaves(() => (counted = undefined));
