import { isArchivedTranslation, RecordingList, recordings, timeOf, type Recording } from '../core';
import { readPage } from '../core/records/read-page';
import { FIRST_API } from '../net';

export const PAGE_SIZE = 20;
/** Time limit for all tries of a page together. After it, the user can retry. */
const LIMIT_MS = 30_000;

/** The held records, followed by new ones from the next page. */
function appendPage(held: Recording[], page: Recording[]): Recording[] {
  const known = new Set(held.map(({ id }) => id));
  return [...held, ...page.filter((record) => !known.has(record.id) && known.add(record.id))];
}

/** The oldest record. Pinned ones don't count, because they are listed first. */
const lastOf = (records: Recording[]) => records.filter(({ metadata }) => !metadata?.pinned).at(-1);

/**
 * Merges the newest page of the service's list into the held records, so that loaded pages stay. `complete`: the service
 * has no further records. `alone`: held records that were listed without their neighbours.
 */
export function mergeHead(held: Recording[], head: Recording[], complete: boolean, alone?: Set<string>): Recording[] {
  const inHead = new Set(head.map(({ id }) => id));
  // Without a common record, there may be unloaded ones between the two lists. Pinned and lone records prove nothing.
  if (complete || !held.some(({ id, metadata }) => inHead.has(id) && !metadata?.pinned && !alone?.has(id))) return head;
  const [last, end] = [lastOf(head), lastOf(held)];
  // A record missing in `head` was deleted if it is newer than the last one there, otherwise pushed out by newer ones.
  const pushedOut = held.filter(
    (record) => !inHead.has(record.id) && (!last || timeOf(record) <= timeOf(last)) && (!end || timeOf(record) >= timeOf(end)),
  );
  // Sorted, because a record that is no longer pinned returns to its place by date.
  return [...head, ...pushedOut.sort((one, other) => timeOf(other) - timeOf(one))];
}

/** The user's recordings, or search results, loaded page by page. One request at a time. */
export class PagedList {
  loading = false;
  failed = false;
  /** True once the service has nothing more. */
  ended = false;
  private readonly list = new RecordingList();
  /** The likely offset of the next page: the service's list may have shifted. */
  private next = 0;
  private moves = 0;
  /** Archived translations, which the service lists but this list doesn't. */
  private readonly passed = new Set<string>();
  /** New recordings that were added without their neighbours: other devices may have made more just before them. */
  private readonly alone = new Set<string>();

  /** Recordings that have been read lately. All others may have been changed by other devices. */
  recentlyRead = new Set<string>();

  constructor(private readonly changed: () => void, readonly query?: string) {}

  get records(): Recording[] {
    return this.list.records;
  }

  async loadMore(): Promise<void> {
    if (this.loading || this.ended) return;
    const { moves } = this;
    this.loading = true;
    this.failed = false;
    this.changed();
    try {
      await this.readOn(Math.max(0, this.next - 1));
    } catch {
      // If the list was refreshed in the meantime, the failure doesn't matter.
      this.failed = moves === this.moves;
    }
    this.loading = false;
    this.changed();
  }

  /** Reads the page at `offset`. If it contains no known record, the list has shifted, and earlier pages are read too. */
  private async readOn(offset: number): Promise<void> {
    const { records: held, moves } = this;
    const moment = recordings.moment();
    const { records: page, size } = await readPage(FIRST_API.recordsPage(offset, PAGE_SIZE, this.query), {
      signal: AbortSignal.timeout(LIMIT_MS),
    });
    const end = offset + size;
    // If the list has shifted in the meantime, the page no longer fits, and the caller requests it again.
    if (moves !== this.moves || held.length !== this.records.length) return;
    const shown = recordings.putList(page.filter((record) => !isArchivedTranslation(record)), moment);
    const known = new Set([...this.passed, ...held.map(({ id }) => id)]);
    if (offset > 0 && !page.some(({ id }) => known.has(id))) return this.readOn(Math.max(0, offset - PAGE_SIZE + 1));
    for (const record of page) if (isArchivedTranslation(record)) this.passed.add(record.id);
    for (const { id } of page) this.recentlyRead.add(id);
    // Invalid entries count, too.
    this.ended = end < offset + PAGE_SIZE;
    // Search results that were found on this device stay where they are.
    const isMore = offset > 0 || this.query;
    this.list.records = isMore ? appendPage(held, shown) : mergeHead(held, shown, this.ended, this.alone);
    this.next = isMore ? end : Math.max(end, this.records.length);
  }

  /** Merges a newer first page. */
  refreshHead(head: Recording[], complete: boolean): void {
    if (head.length === 0 && !complete) return;
    this.list.records = mergeHead(this.records, head, complete, this.alone);
    this.next = this.records.length;
    this.moves++;
    this.ended = complete || (this.ended && this.records.length > head.length);
    this.failed = false;
  }

  replace(records: Recording[]): void {
    this.list.records = records;
    this.next = records.length;
    this.changed();
  }

  /** Shows records from this device, before or instead of the service's reply. */
  showLocal(records: Recording[]): void {
    this.list.records = records;
    this.ended = true;
  }

  /** Adds a recording that was made just now, or couldn't be deleted. One beyond the loaded pages comes with its page. */
  addNew(record: Recording): boolean {
    const last = lastOf(this.records);
    const isNew = (this.ended || !last || timeOf(record) > timeOf(last)) && !this.records.some(({ id }) => id === record.id);
    if (isNew) {
      this.list.records = [record, ...this.records];
      this.alone.add(record.id);
    }
    return isNew;
  }
}
