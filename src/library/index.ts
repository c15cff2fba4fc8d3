import { $, activeView, afterPaint, App, define, isListFresh, latest, navigateTo, on, publish, timeOf } from '../core';
import { FIRST_API, read, whenUserLeaves } from '../net';
import { pending } from '../pipeline';
import { browse, catchUp, currentSearch, drawRest, forgetList, paint, readTasks, showTotal, takeTasks, update, watchHead } from './list-screen';
import { refreshRecord, showRecord } from './refresh-record';
import { addRows, setNotes, type Notes } from './contributions';
import { bindGestures, closeRow, endsMove } from './row-gestures';
import { tapOnce } from './tap-once';
import type { TaskRow } from './task-rows';
import './rows.css';

export { refreshRecord };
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
  /** Never rejects: the list itself tells what failed. */
  refresh: (): Promise<unknown> => currentSearch()?.refresh() ?? App.loadList().catch(() => undefined),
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
  update({ started: true, ...heldTotal() });
  // The same list needs no second look at the rest.
  if (list === drawn) return;
  drawn = list;
  if (isListFresh()) void readTotal();
  void afterPaint().then(() => readTasks(true));
}

const WEEK_MS = 7 * 86_400_000;

let counted = false;
const counting = latest();

/** Until the service has counted, or without a network, the list on the device tells. */
function heldTotal(): { total?: string } {
  if (counted || App._recTotal === null) return {};
  return { total: countsLine(App._recTotal, App.records.filter((record) => Date.now() - timeOf(record) < WEEK_MS).length) };
}

const countsLine = (total: number, week?: number) => (week === undefined ? `共 ${total} 段` : `共 ${total} 段 · 近 7 天 ${week} 段`);

interface Stats {
  total_records?: number;
  total?: number;
  records?: number;
  week_records?: number;
  recent_7d_records?: number;
}

async function readTotal(): Promise<void> {
  const isNewest = counting.begin();
  const data = await read<Stats>(FIRST_API.stats).catch(() => undefined);
  if (!isNewest()) return;
  if (!data) {
    drawn = '';
    return;
  }
  counted = true;
  const total = data.total_records ?? data.total ?? data.records ?? browse.records.length;
  showTotal(countsLine(total, data.week_records ?? data.recent_7d_records));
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
  if (!row || endsMove(event)) return;
  const action = target.closest<HTMLButtonElement>('[data-act]');
  if (action) {
    void tapOnce(`${row.dataset.id} ${action.dataset.act}`, () => import('./record-row-actions')).then((code) => code?.runRecordAction(row, action));
    return;
  }
  if (closeRow()) return;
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
    const root = $('.kx-rl-ov', host)!;
    watchHead(host);
    root.addEventListener('click', onClick);
    bindGestures(root, host, library.refresh);
  });
  void afterPaint().then(drawRest);

  whenUserLeaves(() => {
    counting.begin();
    counted = false;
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
    void library.refresh();
  });
  on('pending-changed', ({ state, data }) => {
    if (data && (state === 'done' || state === 'tr_failed')) showRecord(data);
    void readTasks(false);
  });
  on('imports-changed', () => readTasks(false));
  // Recovery and scripts outside the bundle announce it to the window too.
  addEventListener('kx-offline-queue-change', () => readTasks(true));
  addEventListener('offline', () => readTasks(true));
  addEventListener('online', () => {
    void readTasks(true);
    void (currentSearch()?.online() ?? library.refresh());
  });
}
