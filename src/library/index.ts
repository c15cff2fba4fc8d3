import { $, activeView, afterPaint, App, define, isListFresh, navigateTo, on, publish, recordings } from '../core';
import { whenUserLeaves } from '../net';
import { pending } from '../pipeline';
import { browse, catchUp, currentSearch, drawRest, forgetList, paint, readTasks, refresh, takeTasks, update } from './list-screen';
import { listNew, refreshRecord } from './refresh-record';
import { addRows, setNotes, type Notes } from './contributions';
import { watchHead } from './scrolled';
import { tapOnce } from './tap-once';
import type { TaskRow } from './task-rows';
import { countAgain } from './total';
import './rows.css';

export type { TaskRow } from './task-rows';

/** Adds rows of another feature's work to the list; call what it returns when they have changed. */
export function addTaskRows(rows: () => TaskRow[]): () => void {
  addRows(rows);
  return () => void readTasks(false);
}

/** Shows some recordings as notes from now on. */
export function showNotes(notes: Notes): void {
  setNotes(notes);
  paint();
}

declare module '../core/app' {
  interface AppOperations {
    /** Draws the list of recordings with what `App.records` holds. */
    _renderRecList(): void;
  }
}

const library = {
  /** Shows the list, as it is now. */
  open(): void {
    navigateTo('rec');
  },
  refresh,
  refreshRecord,
};

declare global {
  interface Window {
    __kxReclib: typeof library;
  }
}

/** What the list was when it was last drawn. */
let drawn = '';

function renderRecList(): void {
  const list = [isListFresh(), App.recordsComplete, new Date().toDateString(), App._recTotal, ...App.records.map(({ id }) => id)].join();
  // A single read or a refused deletion may have left other rows there since.
  const isHead = App.records.every(({ id }, place) => browse.records[place]?.id === id);
  if (list === drawn && isHead) browse.failed = false;
  else browse.refreshHead(App.records, App.recordsComplete);
  takeTasks();
  update({ started: true });
  // The same list needs no second look at the rest.
  if (list === drawn) return;
  drawn = list;
  if (isListFresh()) void countAgain().then((isCounted) => (isCounted ? paint() : (drawn = '')));
  void afterPaint().then(() => readTasks(true));
}

/** Where the list was when a row was opened. */
let place: number | undefined;

/** The frame around the list changes on the way back: it is as high as before only once everybody has heard of it. */
function returnToPlace(): void {
  const top = place;
  place = undefined;
  if (top !== undefined) queueMicrotask(() => ($('.phone-rec-list')!.scrollTop = top));
}

function onClick(event: MouseEvent): void {
  const target = event.target as Element;
  const row = target.closest<HTMLElement>('.kx-rl-row');
  if (!row) return;
  const action = target.closest<HTMLButtonElement>('[data-act]');
  if (action) {
    void tapOnce(`${row.dataset.id} ${action.dataset.act}`, () => import('./record-row-actions')).then((code) =>
      code?.runRecordAction(row, action),
    );
    return;
  }
  row.classList.add('opening');
  place = $('.phone-rec-list')!.scrollTop;
  // While its minutes are awaited, it opens on how far they have come.
  void pending.open(row.dataset.id!).finally(() => {
    row.classList.remove('opening');
    if (activeView() === 'rec') place = undefined;
  });
}

export function installLibrary(): void {
  define({ _renderRecList: renderRecList });
  publish({ __kxReclib: library });
  // By then the start has mostly drawn it, with the rows of last time.
  queueMicrotask(() => {
    const host = $('.phone-rec-list')!;
    catchUp();
    watchHead(host);
    $('.kx-rl-ov', host)!.addEventListener('click', onClick);
  });
  void afterPaint().then(drawRest);

  whenUserLeaves(() => {
    drawn = '';
    forgetList();
  });
  on('records-changed', ({ id }) => (id ? paint() : App._renderRecList()));
  // Its sections and its count of a week go by the day.
  on('new-day', () => App._renderRecList());
  // What was found may have been changed or deleted on the way.
  on('view-entered', ({ view, previous }) => {
    if (view !== 'rec') return;
    catchUp();
    void readTasks(true);
    returnToPlace();
    if (previous !== 'rec') void currentSearch()?.refresh();
  });
  // Somebody comes back to the page: its list may be of yesterday, and another tab may have sent or deleted what waited.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden || activeView() !== 'rec') return;
    paint();
    void readTasks(true);
    void refresh();
  });
  on('pending-changed', ({ state, data }) => {
    const record = data && recordings.get(data.id);
    if (record && (state === 'done' || state === 'tr_failed')) listNew(record);
    void readTasks(false);
  });
  on('imports-changed', () => readTasks(false));
  // Recovery and scripts outside the bundle announce it to the window too.
  addEventListener('kx-offline-queue-change', () => readTasks(true));
  addEventListener('offline', () => readTasks(true));
  addEventListener('online', () => {
    void readTasks(true);
    void (currentSearch()?.online() ?? refresh());
  });
}
