import { isArchivedTranslation, type Recording } from '../core';
import { API, readEnvelope } from '../net';
import { isFailed, isProcessing } from './record-facts';

export const PAGE_SIZE = 20;

/** The records held, followed by those of the next page that aren't held yet. */
export function appendPage(held: Recording[], page: Recording[]): Recording[] {
  const known = new Set(held.map(({ id }) => id));
  return [...held, ...page.filter((record) => record.id && !isArchivedTranslation(record) && !known.has(record.id) && known.add(record.id))];
}

/**
 * Lays the newest beginning of the service's list over what is held, so that pages already loaded stay. `complete`
 * tells that the service has nothing beyond it.
 */
export function mergeHead(held: Recording[], head: Recording[], complete: boolean): Recording[] {
  const heldById = new Map(held.map((record) => [record.id, record]));
  const merged = head.map((record) => {
    const own = heldById.get(record.id);
    // A list can lag behind a single read; what was seen finished doesn't go back to work.
    return own && !isProcessing(own) && !isFailed(own) && isProcessing(record) ? own : record;
  });
  // Without a common record, there may be others between the two that nobody has loaded.
  if (complete || !head.some(({ id }) => heldById.has(id))) return merged;

  const inHead = new Set(head.map(({ id }) => id));
  const last = head.filter(({ metadata }) => !metadata?.pinned).at(-1);
  // Missing, but newer than the last one: deleted. Older: pushed out by newer ones.
  const pushedOut = held.filter((record) => !inHead.has(record.id) && (!last || timeOf(record) <= timeOf(last)));
  return [...merged, ...pushedOut];
}

/** Reading a date takes long, and each redraw asks for those of thousands of records. */
const times = new WeakMap<Recording, number>();

/** In ms, 0 when unknown. */
export function timeOf(record: Recording): number {
  let time = times.get(record);
  if (time === undefined) {
    const { created_at } = record;
    time = (typeof created_at === 'string' ? Date.parse(created_at) : created_at) || 0;
    times.set(record, time);
  }
  return time;
}

/** The user's recordings, or those found for some words, loaded page by page. One request at a time. */
export class PagedList {
  records: Recording[] = [];
  loading = false;
  failed = false;
  /** True once the service has nothing more. */
  ended = false;
  private next = 0;

  constructor(private readonly changed: () => void, readonly words?: string) {}

  async loadMore(): Promise<void> {
    if (this.loading || this.ended) return;
    this.loading = true;
    this.failed = false;
    this.changed();
    const offset = this.next;
    try {
      const page = await readPage(offset, this.words);
      // When the list has moved meanwhile, the page belongs somewhere else; the caller asks again.
      if (offset === this.next) {
        this.records = appendPage(this.records, page);
        this.next += page.length;
        this.ended = page.length < PAGE_SIZE;
      }
    } catch {
      this.failed = true;
    }
    this.loading = false;
    this.changed();
  }

  /** Takes over a newer beginning of the list. */
  refreshHead(head: Recording[], complete: boolean): void {
    if (head.length === 0 && !complete) return;
    this.records = mergeHead(this.records, head, complete);
    this.next = this.records.length;
    this.ended = complete || (this.ended && this.records.length > head.length);
    this.failed = false;
  }

  /** Shows records that the device holds, before or instead of the service's answer. */
  showLocal(records: Recording[]): void {
    this.records = records;
    this.ended = true;
  }

  /** After `showLocal`: lets the service add what it finds. */
  reopen(): void {
    this.ended = false;
    this.failed = false;
  }

  replace(record: Recording): boolean {
    if (!this.records.some(({ id }) => id === record.id)) return false;
    this.records = this.records.map((held) => (held.id === record.id ? record : held));
    return true;
  }

  addFirst(record: Recording): void {
    this.records = [record, ...this.records];
  }

  remove(id: string): void {
    const left = this.records.filter((record) => record.id !== id);
    if (left.length === this.records.length) return;
    this.records = left;
    this.next = left.length;
  }
}

async function readPage(offset: number, words?: string): Promise<Recording[]> {
  const response = await fetch(API.recordsPage(offset, PAGE_SIZE, words));
  const reply = await readEnvelope<{ records?: Recording[] }>(response);
  if (!response.ok || !reply.ok) throw new Error(reply.error?.message ?? `HTTP ${response.status}`);
  return Array.isArray(reply.data?.records) ? reply.data.records : [];
}
