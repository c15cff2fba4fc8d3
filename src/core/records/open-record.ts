import { loadItem, loadJson, saveItem, saveJson, ServiceError, whenUserLeaves } from '../../net';
import { App, define } from '../app';
import { navigateBack } from '../places/back-stack';
import { emit, on, type AppEvents } from '../events';
import { withLoaderBar } from '../feedback/loader-bar';
import { navigateTo } from '../places/navigation';
import { onReturn } from '../moments/on-return';
import { changeSubject, here, recordingHere } from '../places/place';
import { toast } from '../ui/toast';
import { viewOf } from '../places/views';
import { withListItem } from './list-item';
import { readRecording } from './read-recording';
import type { Recording } from './recording';
import { recordings } from './recordings';
import { wellFormed } from './well-formed';

// The open recording: the one that the screen is about, or was about last. A screen about one recording draws
// `App.activeRecord`; while there is none, `isOpening` tells whether it is still coming.

declare module '../app' {
  interface AppOperations {
    /** Makes a record the open one, for code outside the bundle. Always resolves. Inside, `openRecord` shows it and `recordings.refresh` has it read. */
    setActive(id: string, options?: { silent?: boolean }): Promise<void>;
    /** Opens the first record when none is open. */
    ensureActiveRecord(): Promise<void>;
    _switchTo(view: string, of?: string): void;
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
  /** What was open before, should this one be gone. */
  before: string | null;
  /** The user went to a place of its own for it. */
  hasPlace: boolean;
  done?: Promise<void>;
}

/** The newest wish for a record, until it is answered. Whoever asks for the same one meanwhile waits for that answer. */
let opening: Opening | undefined;
let isFindingFirst = false;

/** Whether the open recording is still coming. */
export const isOpening = () => opening !== undefined || isFindingFirst;

function setActive(id: string, { silent = false } = {}): Promise<void> {
  if (!id) return Promise.resolve();
  if (opening?.id !== id) {
    opening = { id, silent, before: App.activeRecord?.id ?? opening?.before ?? null, hasPlace: false };
  }
  opening.hasPlace ||= recordingHere() === id;
  opening.silent &&= silent;
  const done = (opening.done ??= open(opening));
  // Its own place says that it is coming.
  return silent || opening.hasPlace ? done : withLoaderBar('正在打开录音', done);
}

async function open(own: Opening): Promise<void> {
  const { id } = own;
  App.summaryMode = 'detail';
  makeOpen(id);
  const failure = await readRecording(id).then(() => undefined, (error: ServiceError) => error);
  if (opening !== own) return;
  const refusal = failure instanceof ServiceError && failure.isRefusal ? failure : undefined;
  const isThere = App.activeRecord !== null;
  if (failure && !isThere && !own.silent) toast(refusal?.message || (failure.status === 0 ? '离线 · 该记录未缓存，联网后可看' : '打开失败'));
  // Deleted on another device, there is nothing to try again. Whoever is reading it may finish.
  if (failure && !isThere) await fallBack(own, refusal?.code === 'NOT_FOUND');
  if (opening !== own) return;
  opening = undefined;
  if (!isThere) emit('record-changed', App.activeRecord);
}

let stored: Recording | null = null;
let storing = 0;

/** What was read or corrected last is there at the next start. Storing hours of words takes as long as drawing them: the screen comes first. */
function storeSoon(): void {
  clearTimeout(storing);
  storing = window.setTimeout(() => {
    const { activeRecord } = App;
    if (activeRecord && activeRecord !== stored) saveJson(ACTIVE_CACHE, (stored = activeRecord));
  }, STORE_AFTER_MS);
}

/** Whoever went to see it is led back once it is gone, and may else try again there; for others, what was open stays so. */
async function fallBack({ id, before, hasPlace }: Opening, isGone: boolean): Promise<void> {
  if (isGone) recordings.drop(id);
  if (hasPlace && !isGone) return;
  // Several steps in a row may be about it.
  while (hasPlace && recordingHere() === id) await new Promise<void>((resolve) => navigateBack('rec', resolve));
  if (App.activeId !== id) return;
  if (before && recordings.isRead(before)) makeOpen(before);
  else if (isGone) makeOpen(null);
}

/** Everything that is about the open recording is about this one from now on. */
function makeOpen(id: string | null): void {
  saveItem(LAST_ACTIVE, id);
  if (viewOf(here().view)?.ofRecording && here().of !== (id ?? undefined)) changeSubject(id ?? undefined);
  if (App.activeId === id) return;
  App.activeId = id;
  emit('record-changed', App.activeRecord);
}

/** Takes up what the last start has left; opens it when it is the one that was open last. */
export function showCachedRecord(): boolean {
  const cached = loadJson<Recording>(ACTIVE_CACHE);
  if (!cached?.id) return false;
  // Whatever the page has learnt since is newer.
  const known = recordings.get(cached.id);
  stored = recordings.put(known ? withListItem(wellFormed(cached), known) : cached, -1);
  if (cached.id !== lastOpened()) return false;
  makeOpen(cached.id);
  return true;
}

async function ensureActiveRecord(): Promise<void> {
  if (App.activeId || isFindingFirst) return;
  isFindingFirst = true;
  try {
    if (App.records.length === 0) await App.loadList();
    const first = App.records[0];
    if (first && !App.activeId) await App.setActive(first.id);
  } finally {
    isFindingFirst = false;
    emit('record-changed', App.activeRecord);
  }
}

/**
 * Shows a recording, in the view `view`, at once: what isn't here yet is awaited there. Resolves once it can be read,
 * with false when it can't, or when the user has gone on meanwhile.
 */
export async function openRecord(id: string | undefined, view = 'summary'): Promise<boolean> {
  if (!id) return false;
  App._switchTo(view, id);
  if (!App.activeRecord) await opening?.done;
  return recordingHere() === id && App.activeRecord !== null;
}

/** The screen that is entered is about a recording: that one is open from now on, and read again behind what is already here. */
function follow({ view }: AppEvents['view-entered']): void {
  // Whoever has left hears nothing of what they left.
  if (opening) opening.silent = true;
  if (!viewOf(view)?.ofRecording) return;
  const id = recordingHere();
  if (!id) void App.ensureActiveRecord().catch(() => undefined);
  else void App.setActive(id, { silent: recordings.isRead(id) });
}

/** What could not be opened is read as soon as there is a network again. */
function tryAgain(): void {
  const id = recordingHere();
  if (id && !opening && !App.activeRecord) void setActive(id, { silent: true });
}

export function lastOpened(): string | null {
  return loadItem(LAST_ACTIVE);
}

/** The open recording is gone: the next older one takes its place, else the next newer one. Where there is none, as for a talk, its screen is left. */
function moveOn({ id, next }: AppEvents['record-deleted']): void {
  if (App.activeId !== id) return;
  opening = undefined;
  saveItem(ACTIVE_CACHE, null);
  if (next) return void App.setActive(next.id, { silent: !recordingHere() });
  const close = () => App.activeId === id && makeOpen(null);
  if (recordingHere()) navigateBack('rec', close);
  else close();
}

/** An answer that is still under way shows nothing to the next user. */
function forgetOpen(): void {
  opening = undefined;
  makeOpen(null);
}

export function installOpenRecord(): void {
  define({ setActive, ensureActiveRecord, _switchTo: navigateTo, _renderActiveFromCache: showCachedRecord });
  on('view-entered', follow);
  on('record-changed', storeSoon);
  on('record-deleted', moveOn);
  whenUserLeaves(forgetOpen);
  onReturn(tryAgain);
}
