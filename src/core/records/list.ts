import { backUp, dataOwner, FIRST_API, isFirstUser, loadJson, saveJson, whenUserLeaves, type ServiceError } from '../../net';
import { App, define } from '../app';
import { $ } from '../dom';
import { emit } from '../events';
import { toast } from '../ui/toast';
import { timeOf } from './created';
import { isArchivedTranslation } from './progress';
import { readPage } from './read-page';
import type { Recording } from './recording';
import { recordings } from './recordings';

// The list of the newest recordings: from the service, or from the cache of the last start.

declare module '../app' {
  interface AppOperations {
    /** Reads `records` from the service. Rejects only when that fails and no list is shown. */
    loadList(options?: { silent?: boolean }): Promise<void>;
    /** Shows the cached list; false when there is none. */
    _renderListFromCache(): boolean;
  }
}

interface RecordListCache {
  ts: number;
  records: Recording[];
  head12?: true;
  /** Total number of recordings; absent in caches of older versions. */
  total?: number | null;
  /** False when the service has more recordings than these. */
  complete?: boolean;
  /** The list's user; absent in caches of older versions. */
  uid?: string;
}

const LIST_CACHE = 'kx_list_cache_v1';
const LIST_BACKUP = 'kx_list_cache_head';

/** Number of the last request: replies to earlier ones are dropped. */
let listAsked = 0;
let listShown = 0;
/** True when the user has been told that the list is out of date. */
let toldOffline = false;

/** False while the list comes from the cache. */
export function isListFresh(): boolean {
  return listShown > 0;
}

async function loadList(): Promise<void> {
  const asked = ++listAsked;
  const moment = recordings.moment();
  try {
    const { records, size, total } = await readPage(FIRST_API.records);
    if (asked < listShown) return;
    listShown = asked;
    toldOffline = false;
    const items = records.filter((record) => !isArchivedTranslation(record));
    showList([...madeSince(moment, items), ...recordings.putList(items, moment)], total, size >= (total ?? Infinity));
    cacheList(items);
  } catch (error) {
    if (asked < listShown) return;
    if (App.records.length === 0 && !showCachedList()) {
      // Recordings that are stored on the device are listed anyway.
      emit('records-changed', {});
      throw error;
    }
    // Another message stays, perhaps that a mail wasn't sent: the next failed read says this.
    if (toldOffline || $('#kx-toast.show')) return;
    toast(`${(error as ServiceError).status ? '服务暂时不可用' : '离线模式'} · 显示已缓存记录`);
    toldOffline = true;
  }
}

/**
 * Listed recordings that were made after the request, and so are missing in its reply. Older ones than the reply's last belong to a
 * further page, and have only been read since: kept here, they would seem to close the gap before that page.
 */
function madeSince(asked: number, items: Recording[]): Recording[] {
  const end = timeOf(items.at(-1) ?? {});
  const isNew = (record: Recording) => (recordings.readAt(record.id) ?? asked) > asked && timeOf(record) > end;
  return App.records.filter((record) => isNew(record) && !items.some(({ id }) => id === record.id));
}

function showList(records: Recording[], total: number | null, isComplete: boolean): void {
  Object.assign(App, { records, _recTotal: total, recordsComplete: isComplete });
  emit('records-changed', {});
}

const withoutTexts = (records: Recording[]) => records.map(({ transcript: _, segments: __, ...rest }) => rest);

function cacheOf(records: Recording[]): RecordListCache {
  const complete = App.recordsComplete && records.length >= App.records.length;
  return { ts: Date.now(), records, total: App._recTotal, complete, uid: dataOwner() };
}

function cacheList(records: Recording[]): void {
  const kept = records.slice(0, 80);
  // Long transcripts may not fit into storage; rows don't need them.
  if (!saveJson(LIST_CACHE, cacheOf(kept))) saveJson(LIST_CACHE, cacheOf(withoutTexts(kept)));
  const head = JSON.stringify({ ...cacheOf(withoutTexts(records.slice(0, 12))), head12: true } satisfies RecordListCache);
  if (head.length <= 131_072) backUp(LIST_BACKUP, head);
}

export function showCachedList(): boolean {
  const cache = loadJson<RecordListCache>(LIST_CACHE);
  if (!Array.isArray(cache?.records) || cache.records.length === 0) return false;
  // It may belong to the previous user. Earlier versions didn't note whose it is.
  if (cache.uid ? cache.uid !== dataOwner() : !isFirstUser()) return false;
  showList(recordings.putList(cache.records.filter((record) => record?.id)), cache.total ?? null, cache.complete === true);
  return true;
}

/** Clears the list when the user leaves, and drops replies that are still on their way. */
function forgetList(): void {
  listShown = ++listAsked + 1;
  backUp(LIST_BACKUP, '');
  recordings.forgetAll();
  showList([], null, false);
}

export function installList(): void {
  define({ loadList, _renderListFromCache: showCachedList });
  whenUserLeaves(forgetList);
}
