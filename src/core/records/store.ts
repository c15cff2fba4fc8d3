import { API, backUp, loadItem, readEnvelope, loadJson, whenUserLeaves, saveItem, saveJson, type ApiEnvelope } from '../../net';
import { App, define } from '../app';
import { navigateBack } from '../back-stack';
import { emit } from '../events';
import { withLoaderBar } from '../feedback/loader-bar';
import { activeView, navigateTo } from '../navigation';
import type { Recording } from './recording';
import { toast } from '../ui/toast';

// The client's copy of the user's recordings. The service owns them; cached copies are never sent back.

declare module '../app' {
  interface AppOperations {
    /** Refreshes `records` from the service; rejects only when that failed and there is nothing to show. */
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
  records: Recording[];
  head12?: true;
  /** How many recordings the service had; absent in caches of older versions. */
  total?: number | null;
  /** False when the service had more than these. */
  complete?: boolean;
}

const LIST_CACHE = 'kx_list_cache_v1';
const LIST_BACKUP = 'kx_list_cache_head';
const ACTIVE_CACHE = 'kx_active_cache_v1';
const LAST_ACTIVE = 'kx_last_active_id';

export const isArchivedTranslation = ({ metadata }: Recording) => metadata?.source === 'conversation' || metadata?.source === 'listen';

/** Requests for the list, counted: an answer never replaces that of a later request. */
let listAsked = 0;
let listShown = 0;
/** The user is told once that the list is not fresh, not at every look at it. */
let toldOffline = false;

/** False while the list is a copy of an earlier day. */
export function isListFresh(): boolean {
  return listShown > 0;
}

async function loadList(): Promise<void> {
  const asked = ++listAsked;
  try {
    const reply = await readEnvelope<{ records?: Recording[]; total_records?: number }>(await fetch(API.records));
    // Anything but a list (a refusal, a gateway's page, an empty body) says nothing about the user's recordings.
    if (!reply.ok || !Array.isArray(reply.data?.records)) throw new Error(reply.error?.code ?? 'no list');
    if (asked < listShown) return;
    listShown = asked;
    toldOffline = false;
    showList(reply.data.records, reply.data.total_records);
    cacheList(App.records);
  } catch (error) {
    if (asked < listShown) return;
    if (App.records.length === 0 && !showCachedList()) {
      // What the device itself keeps is listed all the same.
      emit('records-changed');
      throw error;
    }
    if (!toldOffline) toast('离线模式 · 显示已缓存记录');
    toldOffline = true;
  }
}

function showList(list: Recording[], total: unknown): void {
  App.records = list.filter((record) => record?.id && !isArchivedTranslation(record));
  App._recTotal = typeof total === 'number' ? total : null;
  App.recordsComplete = App._recTotal !== null && list.length >= App._recTotal;
  emit('records-changed');
}

const withoutTexts = (records: Recording[]) => records.map(({ transcript: _, segments: __, ...rest }) => rest);

function cacheOf(records: Recording[]): RecordListCache {
  const complete = App.recordsComplete && records.length === App.records.length;
  return { ts: Date.now(), records, total: App._recTotal, complete };
}

function cacheList(records: Recording[]): void {
  const kept = records.slice(0, 80);
  // Long transcripts can be more than the device stores; the rows don't need them.
  if (!saveJson(LIST_CACHE, cacheOf(kept))) saveJson(LIST_CACHE, cacheOf(withoutTexts(kept)));
  const head = JSON.stringify({ ...cacheOf(withoutTexts(records.slice(0, 12))), head12: true } satisfies RecordListCache);
  if (head.length <= 131_072) backUp(LIST_BACKUP, head);
}

export function showCachedList(): boolean {
  const cache = loadJson<RecordListCache>(LIST_CACHE);
  if (!Array.isArray(cache?.records) || cache.records.length === 0) return false;
  App.records = cache.records.filter((record) => record?.id);
  App._recTotal = cache.total ?? null;
  App.recordsComplete = cache.complete === true;
  emit('records-changed');
  return true;
}

const STORE_AFTER_MS = 300;

interface Opening {
  id: string;
  /** Nobody waits for it, so nobody is told that it failed. */
  silent: boolean;
  done?: Promise<void>;
}

/** The newest wish for a record, until it is answered. Whoever asks for the same one meanwhile waits for that answer. */
let opening: Opening | undefined;

function setActive(id: string, { silent = false } = {}): Promise<void> {
  if (!id) return Promise.resolve();
  if (opening?.id !== id) opening = { id, silent };
  opening.silent &&= silent;
  const done = (opening.done ??= open(opening));
  return silent ? done : withLoaderBar('正在打开录音', done);
}

async function open(own: Opening): Promise<void> {
  const { id } = own;
  App.activeId = id;
  saveItem(LAST_ACTIVE, id);
  const reply = await readRecord(id);
  if (opening !== own) return;
  opening = undefined;
  if (reply.ok && reply.data?.id === id) {
    const record = reply.data;
    show(record);
    // Storing hours of words takes as long as drawing them: the screen comes first.
    setTimeout(() => App.activeRecord?.id === record.id && saveJson(ACTIVE_CACHE, App.activeRecord), STORE_AFTER_MS);
    return;
  }
  const refusal = reply.error?.code === 'BAD_REPLY' ? undefined : reply.error;
  if (refusal?.code !== 'NOT_FOUND' && showCachedRecord()) return;
  // The record on screen stays the open one, so that nothing done to it reaches another.
  App.activeId = App.activeRecord?.id ?? null;
  saveItem(LAST_ACTIVE, App.activeId);
  if (!own.silent) toast(refusal ? refusal.message || '打开失败' : '离线 · 该记录未缓存，联网后可看');
}

async function readRecord(id: string): Promise<ApiEnvelope<Recording>> {
  try {
    return await readEnvelope<Recording>(await fetch(API.record(id)));
  } catch {
    return { ok: false };
  }
}

function show(record: Recording): void {
  App.activeId = record.id;
  App.activeRecord = record;
  emit('record-changed', record);
}

/** Opens the cached record when it is the one asked for last. */
export function showCachedRecord(): boolean {
  const cached = loadJson<Recording>(ACTIVE_CACHE);
  if (!cached?.id || cached.id !== loadItem(LAST_ACTIVE)) return false;
  show(cached);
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
  const isOpen = () => App.activeId === id && App.activeRecord?.id === id;
  if (isOpen()) {
    // It is read again behind what is already here.
    void App.setActive(id, { silent: true });
  } else {
    const from = activeView();
    const reading = App.setActive(id);
    if (view === 'summary' && (await takesLong(reading)) && activeView() === from) return awaitInView(id, reading, isOpen, from);
    await reading;
    // Whoever went elsewhere while it loaded isn't called back.
    if (!isOpen() || activeView() !== from) return false;
  }
  App._switchTo(view);
  return true;
}

/** Longer than this, a tap that changes nothing feels lost. */
const NOTICED_MS = 200;

function takesLong(work: Promise<void>): Promise<boolean> {
  return Promise.race([work.then(() => false), new Promise<true>((resolve) => setTimeout(() => resolve(true), NOTICED_MS))]);
}

let awaited: string | null = null;

/** The record that the summary view waits for; null once it is there, or won't come. */
export function awaitedRecord(): string | null {
  return awaited;
}

function setAwaited(id: string | null): void {
  awaited = id;
  emit('record-awaited');
}

/** Shows the summary view before its record is there, and leaves it again when the record doesn't come. */
async function awaitInView(id: string, reading: Promise<void>, isOpen: () => boolean, from: string | null): Promise<boolean> {
  setAwaited(id);
  App._switchTo('summary');
  await reading;
  const end = () => awaited === id && setAwaited(null);
  const isStillHere = activeView() === 'summary' && awaited === id;
  if (isOpen() || !isStillHere || !from || from === 'summary') end();
  else navigateBack(from, end);
  return isOpen() && isStillHere;
}

/** Nothing of a user is left for the next one, nor written again by an answer that is still under way. */
function forgetUser(): void {
  listShown = ++listAsked + 1;
  opening = undefined;
  for (const key of [LIST_CACHE, ACTIVE_CACHE, LAST_ACTIVE]) saveItem(key, null);
  backUp(LIST_BACKUP, '');
  Object.assign(App, { records: [], recordsComplete: false, _recTotal: null, activeId: null, activeRecord: null });
  emit('records-changed');
  emit('record-changed', null);
}

export function installRecordsStore(): void {
  define({ loadList, setActive, ensureActiveRecord, _switchTo: navigateTo });
  whenUserLeaves(forgetUser);
}

export function lastOpened(): string | null {
  return loadItem(LAST_ACTIVE);
}

/** Recordings by id, wherever they are shown. */
export const recordings = {
  get: (id: string): Recording | undefined => (App.activeRecord?.id === id ? App.activeRecord : App.records.find((record) => record.id === id)),

  /** Puts what the service has accepted into every copy. */
  amend(id: string, change: (record: Recording) => Partial<Recording>): void {
    const amended = (record: Recording) => (record.id === id ? { ...record, ...change(record) } : record);
    if (App.records.some((record) => record.id === id)) {
      App.records = App.records.map(amended);
      emit('records-changed');
    }
    if (App.activeRecord?.id !== id) return;
    App.activeRecord = amended(App.activeRecord);
    emit('record-changed', App.activeRecord);
  },
};
