import { listOf, read, type AskOptions } from '../../net';
import { countOf } from './progress';
import type { Recording } from './recording';
import { wellFormed } from './well-formed';

type Sent = Recording[] | { records?: Recording[]; items?: Recording[]; total_records?: number };

interface Page {
  records: Recording[];
  /** The number of entries sent, with those that are no recordings. */
  size: number;
  /** The number of recordings on all pages; null when unknown. */
  total: number | null;
}

/** Reads a page of the service's list. A reply without a list is an empty page. */
export async function readPage(address: string, options?: AskOptions): Promise<Page> {
  const sent = await read<Sent>(address, options);
  const { records, items = records, total_records } = Array.isArray(sent) ? { records: sent } : (sent as Exclude<Sent, Recording[]>);
  return {
    records: listOf(items).map(wellFormed).filter(({ id }) => id),
    size: countOf(items),
    total: total_records === undefined ? null : Number(total_records),
  };
}
