import { isArchivedTranslation, RecordingList, recordings, timeOf, type Recording } from '../core';
import { FIRST_API, foundIn, read } from '../net';

export const PAGE_SIZE = 20;

/** The records held, followed by those of the next page that aren't held yet. */
function appendPage(held: Recording[], page: Recording[]): Recording[] {
  const known = new Set(held.map(({ id }) => id));
  return [...held, ...page.filter((record) => !known.has(record.id) && known.add(record.id))];
}

/** The oldest one; pinned ones stand first, whatever their age. */
const lastOf = (records: Recording[]) => records.filter(({ metadata }) => !metadata?.pinned).at(-1);

/**
 * Lays the newest beginning of the service's list over what is held, so that pages already loaded stay. `complete`
 * tells that the service has nothing beyond it. `alone` are those held without what the service lists around them.
 */
export function mergeHead(held: Recording[], head: Recording[], complete: boolean, alone?: Set<string>): Recording[] {
  const inHead = new Set(head.map(({ id }) => id));
  // Without a common record, there may be others between the two that nobody has loaded. Pinned and lone ones prove nothing.
  if (complete || !held.some(({ id, metadata }) => inHead.has(id) && !metadata?.pinned && !alone?.has(id))) return head;
  const [last, end] = [lastOf(head), lastOf(held)];
  // Missing, but newer than the last one: deleted. Older: pushed out by newer ones.
  const pushedOut = held.filter(
    (record) => !inHead.has(record.id) && (!last || timeOf(record) <= timeOf(last)) && (!end || timeOf(record) >= timeOf(end)),
  );
  // One that was pinned has gone back to its place, or comes with its page.
  return [...head, ...pushedOut.sort((one, other) => timeOf(other) - timeOf(one))];
}

/** The user's recordings, or those found for some words, loaded page by page. One request at a time. */
export class PagedList {
  loading = false;
  failed = false;
  /** True once the service has nothing more. */
  ended = false;
  private readonly list = new RecordingList();
  /** How much of the service's list has been read; unknown once that list has moved. */
  private next: number | undefined = 0;
  /** How many were held when the last page came. */
  private size = 0;
  private moves = 0;
  /** Archived translations, which the service lists among the others. */
  private readonly passed = new Set<string>();
  /** Listed by themselves when they were new: other devices may have made more just before them. */
  private readonly alone = new Set<string>();

  /** Those that the service has told of lately: of the others, nobody knows what other devices have done. */
  told = new Set<string>();

  constructor(private readonly changed: () => void, readonly words?: string) {}

  get records(): Recording[] {
    return this.list.records;
  }

  async loadMore(): Promise<void> {
    if (this.loading || this.ended) return;
    const { moves } = this;
    this.loading = true;
    this.failed = false;
    this.changed();
    // A deletion moves everything behind it.
    if (this.records.length !== this.size) this.next = undefined;
    try {
      await this.readOn(Math.max(0, (this.next ?? this.records.length) - 1));
    } catch {
      // The list has come another way meanwhile: it is as good as that.
      this.failed = moves === this.moves;
    }
    this.loading = false;
    this.changed();
  }

  /** Reads the page at `offset`. It must hold one that is known: nobody tells of what other devices delete, or make. */
  private async readOn(offset: number): Promise<void> {
    const { records: held, moves } = this;
    const moment = recordings.moment();
    const { records } = await read<{ records?: Recording[] }>(FIRST_API.recordsPage(offset, PAGE_SIZE, this.words));
    const page = foundIn(records);
    const end = offset + (records?.length ?? 0);
    // When the list has moved meanwhile, the page belongs somewhere else; the caller asks again.
    if (moves !== this.moves || held.length !== this.records.length) return;
    const shown = recordings.putList(page.filter((record) => record.id && !isArchivedTranslation(record)), moment);
    const known = new Set([...this.passed, ...held.map(({ id }) => id)]);
    if (offset > 0 && !page.some(({ id }) => known.has(id))) return this.readOn(Math.max(0, offset - PAGE_SIZE + 1));
    for (const record of page) if (isArchivedTranslation(record)) this.passed.add(record.id);
    for (const { id } of page) this.told.add(id);
    // Entries that are none count, too.
    this.ended = end < offset + PAGE_SIZE;
    this.list.records = offset > 0 ? appendPage(held, shown) : mergeHead(held, shown, this.ended, this.alone);
    this.size = this.records.length;
    this.next = offset > 0 || held.length === 0 ? end : undefined;
  }

  /** Takes over a newer beginning of the list. */
  refreshHead(head: Recording[], complete: boolean): void {
    if (head.length === 0 && !complete) return;
    this.list.records = mergeHead(this.records, head, complete, this.alone);
    this.next = undefined;
    this.moves++;
    this.ended = complete || (this.ended && this.records.length > head.length);
    this.failed = false;
  }

  replace(records: Recording[]): void {
    this.list.records = records;
    this.changed();
  }

  /** Shows records that the device holds, before or instead of the service's answer. */
  showLocal(records: Recording[]): void {
    this.list.records = records;
    this.size = records.length;
    this.ended = true;
  }

  /** After `showLocal`: lets the service add what it finds. */
  reopen(): void {
    this.ended = false;
    this.failed = false;
  }

  /** Lists a recording that was made just now. An older one comes with its page. */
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
