import { asText, loadItem, loadJson, saveItem, saveJson, whenUserLeaves, type ServiceError } from '../../net';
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
import { hasMinutes, isProcessing } from './progress';
import type { Recording } from './recording';
import { recordings } from './recordings';
import { withUnchanged } from './unchanged';
import { wellFormed } from './well-formed';

// The open recording is the subject of the shown screen, or of the last one that had one. Screens of a recording draw
// `App.activeRecord`; while that is null, `isOpening` tells whether it is being read.

declare module '../app' {
  interface AppOperations {
    /** Opens a recording, for scripts outside the bundle; always resolves. Inside, use `openRecord` or `recordings.refresh`. */
    setActive(id: string, options?: { silent?: boolean }): Promise<void>;
    /** Opens the first record when none is open. */
    ensureActiveRecord(): Promise<void>;
    _switchTo(view: string, of?: string): void;
    /** Opens the cached recording; false when there is none. */
    _renderActiveFromCache(): boolean;
  }
}

const ACTIVE_CACHE = 'kx_active_cache_v1';
const LAST_ACTIVE = 'kx_last_active_id';

const STORE_AFTER_MS = 300;

interface Opening {
  id: string;
  /** Shows no progress and no error. */
  silent: boolean;
  /** The recording that was open before, reopened if this one is gone. */
  before: string | null;
  /** The recording is the subject of the shown place. */
  hasPlace: boolean;
  done?: Promise<void>;
}

/** The opening under way. Opening the same recording again joins it. */
let opening: Opening | undefined;
let isFindingFirst = false;

/** True while the open recording is being read. */
export const isOpening = () => opening !== undefined || isFindingFirst;

function setActive(id: string, { silent = false } = {}): Promise<void> {
  if (!id) return Promise.resolve();
  if (opening?.id !== id) {
    opening = { id, silent, before: App.activeRecord?.id ?? opening?.before ?? null, hasPlace: false };
  }
  opening.hasPlace ||= recordingHere() === id;
  opening.silent &&= silent;
  const done = (opening.done ??= open(opening));
  // A place of its own shows the progress itself.
  return silent || opening.hasPlace ? done : withLoaderBar('正在打开录音', done);
}

async function open(own: Opening): Promise<void> {
  const { id } = own;
  App.summaryMode = 'detail';
  makeOpen(id);
  const failure = await recordings.read(id).then(() => undefined, (error: ServiceError) => error);
  if (opening !== own) return;
  const isGone = failure?.code === 'NOT_FOUND';
  if (isGone) {
    // Deleted on another device. A user who is reading it may go on, but it isn't stored for the next start.
    const { activeRecord } = App;
    if (!own.hasPlace || !activeRecord || (isProcessing(activeRecord) && !hasMinutes(activeRecord))) recordings.drop(id);
    saveItem(ACTIVE_CACHE, null);
    stored = App.activeRecord;
  }
  if (failure && !App.activeRecord) {
    const reason = failure.isRefusal ? failure.message : failure.status === 0 && '离线 · 该记录未缓存，联网后可看';
    // Who was reading it is led elsewhere, and has to know why.
    if (!own.silent || (isGone && recordingHere() === id)) toast(reason || '打开失败');
    await fallBack(own, isGone);
  }
  if (opening !== own) return;
  opening = undefined;
  if (!App.activeRecord) emit('record-changed', null);
}

/** The open recording as it was last stored. */
let stored: Recording | null = null;
let storing = 0;

/** Caches a changed recording for the next start. Runs after painting, because storing a long transcript takes long. */
function storeSoon(): void {
  clearTimeout(storing);
  storing = window.setTimeout(() => {
    const { activeRecord } = App;
    if (activeRecord && withUnchanged(stored, activeRecord) !== stored) saveJson(ACTIVE_CACHE, (stored = activeRecord));
  }, STORE_AFTER_MS);
}

/** After a failed opening: leaves the place of a deleted recording, or reopens the one before. A place of its own offers a retry. */
async function fallBack({ id, before, hasPlace }: Opening, isGone: boolean): Promise<void> {
  if (hasPlace && !isGone) return;
  // Several history entries in a row may have this subject.
  while (hasPlace && recordingHere() === id) await new Promise<void>((resolve) => navigateBack('rec', resolve));
  if (App.activeId !== id) return;
  if (before && recordings.isRead(before)) makeOpen(before);
  else if (isGone) makeOpen(null);
}

/** Makes a recording the open one. */
function makeOpen(id: string | null): void {
  // The cache has the recording that was opened last, perhaps in another tab.
  if (lastOpened() !== id) stored = null;
  saveItem(LAST_ACTIVE, id);
  if (viewOf(here().view)?.ofRecording && here().of !== (id ?? undefined)) changeSubject(id ?? undefined);
  if (App.activeId === id) return;
  App.activeId = id;
  emit('record-changed', App.activeRecord);
}

/** Reads the cached recording, and opens it if it was open last. */
export function showCachedRecord(): boolean {
  const cached = loadJson<Recording>(ACTIVE_CACHE);
  if (!cached?.id) return false;
  // The list may have brought a newer state.
  const known = recordings.get(wellFormed(cached).id);
  stored = recordings.put(known ? withListItem(cached, known) : cached, -1);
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
 * Shows a recording in `view` at once; the view waits for missing data. Resolves with true when the recording has been read,
 * with false when that failed or the user has navigated on.
 */
export async function openRecord(named: string | number | undefined, view = 'summary'): Promise<boolean> {
  // Messages and the sources of answers have numbers, where the service's ids are numbers.
  const id = asText(named);
  if (!id) return false;
  App._switchTo(view, id);
  if (!App.activeRecord) await opening?.done;
  return recordingHere() === id && App.activeRecord !== null;
}

/** Opens the recording that is the entered view's subject, and reads it again in the background. */
function follow({ view }: AppEvents['view-entered']): void {
  // No messages about a recording that the user has left.
  if (opening) opening.silent = true;
  if (!viewOf(view)?.ofRecording) return;
  const id = recordingHere();
  if (!id) void App.ensureActiveRecord().catch(() => undefined);
  else void App.setActive(id);
}

export function lastOpened(): string | null {
  return loadItem(LAST_ACTIVE);
}

/** After the open recording was deleted: opens its neighbour in the list, or leaves the screen when there is none. */
function moveOn({ id, next }: AppEvents['record-hidden']): void {
  if (App.activeId !== id) return;
  opening = undefined;
  saveItem(ACTIVE_CACHE, null);
  if (next) {
    // As the subject of the shown place, which is left if this recording doesn't exist any more either.
    if (recordingHere()) changeSubject(next.id);
    return void App.setActive(next.id, { silent: !recordingHere() });
  }
  const close = () => App.activeId === id && makeOpen(null);
  if (recordingHere()) navigateBack('rec', close);
  else close();
}

/** Closes the open recording when the user leaves, and drops replies that are still on their way. */
function forgetOpen(): void {
  opening = undefined;
  makeOpen(null);
}

export function installOpenRecord(): void {
  define({ setActive, ensureActiveRecord, _switchTo: navigateTo, _renderActiveFromCache: showCachedRecord });
  on('view-entered', follow);
  on('record-changed', storeSoon);
  on('record-hidden', moveOn);
  whenUserLeaves(forgetOpen);
  // The recording of the shown place may have been changed on another device, or its opening has failed.
  onReturn(() => setActive(recordingHere() ?? '', { silent: true }));
}
