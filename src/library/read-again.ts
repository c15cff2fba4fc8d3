import { isArchivedTranslation, recordings, timeOf, type Recording } from '../core';
import { FIRST_API, foundIn, read } from '../net';
import { PAGE_SIZE, type PagedList } from './paged-list';

/** So many rows are on screen above and below the middle, at most. */
const IN_SIGHT = 8;
const LEAD = 3;

const reading = new WeakSet<PagedList>();

/**
 * Reads the part of the list around a recording that the user looks at, unless that was done lately. False when nothing
 * had to be read, or nothing came.
 */
export async function readAgain(list: PagedList, id: string): Promise<boolean> {
  const middle = list.records.findIndex((record) => record.id === id);
  const inSight = middle < 0 ? [] : list.records.slice(Math.max(0, middle - IN_SIGHT), middle + IN_SIGHT);
  const first = inSight.find((record) => !list.told.has(record.id));
  if (!first || reading.has(list)) return false;
  reading.add(list);
  const moment = recordings.moment();
  // What can't be read now stays as it is.
  const page = await pageFrom(first, list.records).catch(() => []);
  reading.delete(list);
  if (page.length === 0) return false;
  for (const { id } of page) list.told.add(id);
  recordings.putList(page.filter((record) => !isArchivedTranslation(record)), moment);
  list.replace(withoutDeleted(list, page));
  list.told.add(first.id);
  return true;
}

/**
 * Removes held recordings that are missing in a page of the service's list: within the page's time span they were deleted.
 * Pinned ones are listed on the first page alone.
 */
function withoutDeleted({ records, told }: PagedList, page: Recording[]): Recording[] {
  const times = page.filter(({ metadata }) => !metadata?.pinned).map(timeOf).filter(Boolean);
  const [oldest, newest] = [Math.min(...times), Math.max(...times)];
  return records.filter((record) => told.has(record.id) || timeOf(record) <= oldest || timeOf(record) >= newest);
}

/** The page that begins a little before a recording, or before where it was. Empty when it can't be found. */
async function pageFrom({ id }: Recording, held: Recording[]): Promise<Recording[]> {
  const places = new Map(held.map((record, place) => [record.id, place]));
  const place = places.get(id)!;
  let offset = place - LEAD;
  for (let tries = 0; tries < 3; tries++) {
    offset = Math.max(0, offset);
    const { records } = await read<{ records?: Recording[] }>(FIRST_API.recordsPage(offset, PAGE_SIZE));
    const page = foundIn(records).filter((record) => record.id);
    // Archived translations stand between them, and other devices make and delete some: its nearest neighbour tells how many.
    const steps = page.flatMap((record, at) => (places.has(record.id) ? { at, away: place - places.get(record.id)! } : []));
    const nearest = steps.sort((one, other) => Math.abs(one.away) - Math.abs(other.away))[0];
    if (!nearest) break;
    const at = nearest.at + nearest.away;
    if (at < PAGE_SIZE / 2 && (at > 0 || offset === 0)) return page;
    offset += at - LEAD;
  }
  return [];
}
