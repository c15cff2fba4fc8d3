import { isArchivedTranslation, recordings, timeOf, type Recording } from '../core';
import { readPage } from '../core/records/read-page';
import { FIRST_API } from '../net';
import { PAGE_SIZE, type PagedList } from './paged-list';

/** The highest number of rows on the screen. */
const IN_SIGHT = 16;
const LEAD = 3;

const reading = new WeakSet<PagedList>();

/**
 * Reads the part of the list that the user looks at, unless that was done lately. `id`: the first recording on the screen.
 * False when nothing had to be read, or nothing came.
 */
export async function refreshAround(list: PagedList, id: string): Promise<boolean> {
  const top = list.records.findIndex((record) => record.id === id);
  const first = list.records.slice(top, top + IN_SIGHT).find((record) => !list.recentlyRead.has(record.id));
  if (!first || reading.has(list)) return false;
  reading.add(list);
  const moment = recordings.moment();
  // After a failure, the rows stay as they are.
  const page = await pageFrom(first, list.records).catch(() => []);
  reading.delete(list);
  if (page.length === 0) return false;
  for (const { id } of page) list.recentlyRead.add(id);
  recordings.putList(page.filter((record) => !isArchivedTranslation(record)), moment);
  list.replace(withoutDeleted(list, page));
  list.recentlyRead.add(first.id);
  return true;
}

/**
 * Removes held recordings that are missing in a page of the service's list: within the page's time span they were deleted.
 * Pinned ones are listed on the first page alone.
 */
function withoutDeleted({ records, recentlyRead }: PagedList, page: Recording[]): Recording[] {
  const times = page.filter(({ metadata }) => !metadata?.pinned).map(timeOf).filter(Boolean);
  const [oldest, newest] = [Math.min(...times), Math.max(...times)];
  return records.filter((record) => recentlyRead.has(record.id) || timeOf(record) <= oldest || timeOf(record) >= newest);
}

/** The page that begins shortly before a recording, or its former place. Empty if that can't be found. */
async function pageFrom({ id }: Recording, held: Recording[]): Promise<Recording[]> {
  const places = new Map(held.map((record, place) => [record.id, place]));
  const place = places.get(id)!;
  let offset = place - LEAD;
  for (let tries = 0; tries < 3; tries++) {
    offset = Math.max(0, offset);
    const { records: page } = await readPage(FIRST_API.recordsPage(offset, PAGE_SIZE));
    // Archived translations and changes from other devices shift the offset. The nearest known neighbour tells by how much.
    const steps = page.flatMap((record, at) => (places.has(record.id) ? { at, away: place - places.get(record.id)! } : []));
    const nearest = steps.sort((one, other) => Math.abs(one.away) - Math.abs(other.away))[0];
    if (!nearest) break;
    const at = nearest.at + nearest.away;
    if (at < PAGE_SIZE / 2 && (at > 0 || offset === 0)) return page;
    offset += at - LEAD;
  }
  return [];
}
