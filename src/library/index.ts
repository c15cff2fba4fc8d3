import { $, activeView, afterPaint, App, define, isListFresh, navigateTo, on, publish, recordings } from '../core';
import { whenUserLeaves } from '../net';
import { pending } from '../pipeline';
import { browse, catchUp, currentSearch, drawRest, forgetList, paint, readTasks, refresh, takeTasks, update } from './list-screen';
import { placeOf } from './keeping-place';
import { listNew, refreshRecord } from './refresh-record';
import { addRows, setNotes, type Notes } from './contributions';
import { tapOnce } from './tap-once';
import type { TaskRow } from './task-rows';
import { countAgain } from './total';
import './rows.css';

export { factsOf } from './record-facts';
export type { TaskRow } from './task-rows';

/** Adds rows of another feature's work to the list. The returned function updates the list after they have changed. */
export function addTaskRows(rows: () => TaskRow[]): () => void {
  addRows(rows);
  return () => void readTasks(false);
}

/** Marks some recordings as notes. */
export function showNotes(notes: Notes): void {
  setNotes(notes);
  paint();
}

declare module '../core/app' {
  interface AppOperations {
    /** Draws the list of recordings from `App.records`. */
    _renderRecList(): void;
  }
}

const library = {
  /** Opens the list without refreshing it. */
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

/** Identifies the content of the last drawn list. */
let drawn = '';

function renderRecList(): void {
  const list = [isListFresh(), App.recordsComplete, new Date().toDateString(), App._recTotal, ...App.records.map(({ id }) => id)].join();
  // A single refreshed record or a failed deletion may have changed the rows since.
  const isHead = App.records.every(({ id }, place) => browse.records[place]?.id === id);
  if (list === drawn && isHead) browse.failed = false;
  else browse.refreshHead(App.records, App.recordsComplete);
  takeTasks();
  update({ started: true });
  // For an unchanged list, total and tasks needn't be read again.
  if (list === drawn) return;
  drawn = list;
  if (isListFresh()) void countAgain().then((isCounted) => (isCounted ? paint() : (drawn = '')));
  void afterPaint().then(() => readTasks(true));
}

const host = () => $('.phone-rec-list')!;

/** Scrolls the list to the place in which it is shown when it is entered again. */
let restorePlace: (() => void) | undefined;

/** Shows the list from its beginning when it is entered next: the user looks for the new row there. */
function wantNewest(): void {
  currentSearch()?.close();
  restorePlace = () => (host().scrollTop = 0);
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
  // At the top of the list, new recordings are to be seen.
  restorePlace = host().scrollTop > 0 ? placeOf(row, host()) : undefined;
  // A recording whose minutes are still being made opens on its progress.
  void pending.open(row.dataset.id!);
}

export function installLibrary(): void {
  define({ _renderRecList: renderRecList });
  publish({ __kxReclib: library });
  // By now the first screen has usually been drawn, with the stored rows.
  queueMicrotask(() => {
    catchUp();
    $('.kx-rl-ov')!.addEventListener('click', onClick);
  });
  void afterPaint().then(drawRest);

  whenUserLeaves(() => {
    drawn = '';
    forgetList();
  });
  on('recording-changed', ({ recording }) => recording || wantNewest());
  on('import-begun', wantNewest);
  on('records-changed', ({ id }) => (id ? paint() : App._renderRecList()));
  // Sections and weekly count depend on the date.
  on('new-day', () => App._renderRecList());
  // Search results may have been changed or deleted on another screen.
  on('view-entered', ({ view, previous }) => {
    if (view !== 'rec') return;
    catchUp();
    void readTasks(true);
    // After all `view-entered` listeners: only then has the list its previous height.
    if (restorePlace) queueMicrotask(restorePlace);
    restorePlace = undefined;
    if (previous !== 'rec') void currentSearch()?.refresh();
  });
  // After a return to the page, the list may be outdated, and another tab may have sent or deleted local recordings.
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
  // Recovery and scripts outside the bundle announce changes as window events.
  addEventListener('kx-offline-queue-change', () => readTasks(true));
  addEventListener('offline', () => readTasks(true));
  addEventListener('online', () => {
    void readTasks(true);
    void (currentSearch()?.online() ?? refresh());
  });
}
