import { API, loadItem, loadJson, read, saveItem, saveJson, ServiceError, whenUserLeaves } from '../../net';
import { App, define } from '../app';
import { navigateBack } from '../back-stack';
import { emit, on, type AppEvents } from '../events';
import { withLoaderBar } from '../feedback/loader-bar';
import { activeView, navigateTo } from '../navigation';
import { toast } from '../ui/toast';
import { withListItem } from './list-item';
import type { Recording } from './recording';
import { recordings } from './recordings';

// The open recording: the one that the detail shows and that everything else is about.

declare module '../app' {
  interface AppOperations {
    /** Makes a record the open one. Always resolves; `openRecord` tells whether it worked. */
    setActive(id: string, options?: { silent?: boolean }): Promise<void>;
    /** Opens the first record when none is open. */
    ensureActiveRecord(): Promise<void>;
    _switchTo(view: string): void;
    /** Opens the recording of last time; false when it isn't kept. */
    _renderActiveFromCache(): boolean;
  }
}

const ACTIVE_CACHE = 'kx_active_cache_v1';
const LAST_ACTIVE = 'kx_last_active_id';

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
  const moment = recordings.moment();
  const reply = await read<Recording>(API.record(id)).catch((error: ServiceError) => error);
  if (opening !== own) return;
  opening = undefined;
  if (!(reply instanceof Error) && reply.id === id) {
    show(reply, moment);
    // Storing hours of words takes as long as drawing them: the screen comes first.
    setTimeout(() => App.activeRecord?.id === id && saveJson(ACTIVE_CACHE, App.activeRecord), STORE_AFTER_MS);
    return;
  }
  const refusal = reply instanceof ServiceError && reply.isRefusal ? reply : undefined;
  if (refusal?.code !== 'NOT_FOUND') {
    // Read whole earlier in this session, it can be read again without a network.
    const known = recordings.get(id);
    if (known?.transcript) return show(known);
    if (showCachedRecord()) return;
  }
  // The record on screen stays the open one, so that nothing done to it reaches another.
  App.activeId = App.activeRecord?.id ?? null;
  saveItem(LAST_ACTIVE, App.activeId);
  // Deleted on another device. Whoever is reading it may finish.
  if (refusal?.code === 'NOT_FOUND' && App.activeId !== id) recordings.drop(id);
  if (!own.silent) toast(refusal ? refusal.message || '打开失败' : '离线 · 该记录未缓存，联网后可看');
}

function show(record: Recording, moment?: number): void {
  const wasOpen = App.activeRecord?.id === record.id;
  App.activeId = record.id;
  App.activeRecord = recordings.put(record, moment);
  // Of a newer state of the same one, the store has told.
  if (!wasOpen) emit('record-changed', App.activeRecord);
}

/** Opens the cached record when it is the one asked for last. */
export function showCachedRecord(): boolean {
  const cached = loadJson<Recording>(ACTIVE_CACHE);
  if (!cached?.id || cached.id !== loadItem(LAST_ACTIVE)) return false;
  // Whatever the page has learnt since is newer.
  const known = recordings.get(cached.id);
  show(known ? withListItem(cached, known) : cached, -1);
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

export function lastOpened(): string | null {
  return loadItem(LAST_ACTIVE);
}

/** The open recording is gone: the next older one takes its place, else the next newer one. */
function moveOn({ id, next }: AppEvents['record-deleted']): void {
  if (App.activeId !== id) return;
  opening = undefined;
  saveItem(ACTIVE_CACHE, null);
  saveItem(LAST_ACTIVE, next?.id ?? null);
  Object.assign(App, { activeId: next?.id ?? null, activeRecord: next ?? null });
  emit('record-changed', App.activeRecord);
  if (next) void App.setActive(next.id, { silent: activeView() !== 'summary' });
}

/** An answer that is still under way shows nothing to the next user. */
function forgetOpen(): void {
  opening = undefined;
  Object.assign(App, { activeId: null, activeRecord: null });
  emit('record-changed', null);
}

export function installOpenRecord(): void {
  define({ setActive, ensureActiveRecord, _switchTo: navigateTo, _renderActiveFromCache: showCachedRecord });
  on('record-deleted', moveOn);
  whenUserLeaves(forgetOpen);
}
