import { API, backUp, read, readEnvelope, readJson, write, writeJson } from '../net';
import { App, define } from './app';
import { emit } from './events';
import { withLoaderBar } from './feedback/loader-bar';
import { latest } from './latest';
import { navigateTo } from './navigation';
import type { Record } from './record';
import { toast } from './ui/toast';

// The client's copy of the user's recordings. The service owns them; cached copies are never sent back.

declare module './app' {
  interface AppOperations {
    /** Refreshes `records` from the service; rejects only when that failed and no cache exists. */
    loadList(options?: { silent?: boolean }): Promise<void>;
    /** Makes a record the open one. Always resolves; `openRecord` tells whether it worked. */
    setActive(id: string, options?: { silent?: boolean }): Promise<void>;
    /** Opens the first record when none is open. */
    ensureActiveRecord(): Promise<void>;
    _switchTo(view: string): void;
  }
}

interface RecordListCache {
  ts: number;
  records: Record[];
  head12?: true;
}

const LIST_CACHE = 'kx_list_cache_v1';
const ACTIVE_CACHE = 'kx_active_cache_v1';
const LAST_ACTIVE = 'kx_last_active_id';

export const isArchivedTranslation = ({ metadata }: Record) => metadata?.source === 'conversation' || metadata?.source === 'listen';

async function loadList(): Promise<void> {
  try {
    const reply = await readEnvelope<{ records?: Record[]; total_records?: number }>(await fetch(API.records));
    if (!reply.ok) throw new Error(reply.error?.message ?? 'list refused');
    const list = Array.isArray(reply.data?.records) ? reply.data.records : [];
    App.records = list.filter((record) => !isArchivedTranslation(record));
    App._recTotal = typeof reply.data?.total_records === 'number' ? reply.data.total_records : null;
    App.recordsComplete = App._recTotal !== null && list.length >= App._recTotal;
  } catch (error) {
    // The list on screen stays; only an empty one is filled from the cache.
    if (App.records.length === 0 && !showCachedList()) {
      emit('records-changed');
      throw error;
    }
    toast('离线模式 · 显示已缓存记录');
    return;
  }
  emit('records-changed');
  cacheList(App.records);
}

function cacheList(records: Record[]): void {
  writeJson(LIST_CACHE, { ts: Date.now(), records: records.slice(0, 80) } satisfies RecordListCache);
  const light = records.slice(0, 12).map(({ transcript: _, segments: __, ...rest }) => rest);
  const head = JSON.stringify({ ts: Date.now(), records: light, head12: true } satisfies RecordListCache);
  if (head.length <= 131_072) backUp('kx_list_cache_head', head);
}

export function showCachedList(): boolean {
  const cached = readJson<RecordListCache>(LIST_CACHE)?.records;
  if (!Array.isArray(cached) || cached.length === 0) return false;
  App.records = cached;
  emit('records-changed');
  return true;
}

const opening = latest();

function setActive(id: string, { silent = false } = {}): Promise<void> {
  return silent ? open(id) : withLoaderBar('正在打开录音', open(id));
}

async function open(id: string): Promise<void> {
  if (!id) return;
  App.activeId = id;
  const isNewest = opening.begin();
  write(LAST_ACTIVE, id);
  try {
    const reply = await readEnvelope<Record>(await fetch(API.record(id)));
    if (!isNewest()) return;
    if (reply.error?.code === 'BAD_REPLY') throw new Error('unreadable reply');
    if (!reply.ok || reply.data?.id !== id) return;
    App.activeRecord = reply.data;
    writeJson(ACTIVE_CACHE, reply.data);
    emit('record-changed', reply.data);
  } catch {
    if (isNewest() && !showCachedRecord()) toast('离线 · 该记录未缓存，联网后可看');
  }
}

/** Opens the cached record when it is the one asked for last. */
export function showCachedRecord(): boolean {
  const cached = readJson<Record>(ACTIVE_CACHE);
  if (!cached?.id || cached.id !== read(LAST_ACTIVE)) return false;
  App.activeId = cached.id;
  App.activeRecord = cached;
  emit('record-changed', cached);
  return true;
}

async function ensureActiveRecord(): Promise<void> {
  if (App.activeId) return;
  if (App.records.length === 0) await App.loadList();
  const first = App.records[0];
  if (first) await App.setActive(first.id);
}

/**
 * Opens a record and shows `view`. When that record can't be opened the user stays where they are: a view never
 * shows, edits or deletes another recording than the one asked for.
 */
export async function openRecord(id: string | undefined, view = 'summary'): Promise<boolean> {
  if (!id) return false;
  App.summaryMode = 'detail';
  await App.setActive(id);
  if (App.activeId !== id || App.activeRecord?.id !== id) return false;
  App._switchTo(view);
  return true;
}

export function installRecordsStore(): void {
  define({ loadList, setActive, ensureActiveRecord, _switchTo: navigateTo });
}

export function lastOpened(): string | null {
  return read(LAST_ACTIVE);
}
