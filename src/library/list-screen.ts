import { html, noChange, nothing, render, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, activeView, App, icon, opener } from '../core';
import { inBlocks } from '../core/lists/in-blocks';
import { keepingFocus } from '../core/ui/keeping-focus';
import { steadyTaps } from '../core/ui/steady-taps';
import { imports } from '../imports';
import { pending } from '../pipeline';
import { currentNotes } from './contributions';
import { keepingPlace } from './keeping-place';
import { PagedList } from './paged-list';
import { recordRow, taskRow } from './rows';
import type { Search } from './search';
import { watchEnd } from './watch-end';
import { sectionsOf, type Entry } from './sections';
import { tapOnce } from './tap-once';
import type { TaskRow } from './task-rows';
import { readDevice, taskRows } from './tasks';
import { totalLine } from './total';

const initial = () => ({
  tasks: [] as TaskRow[],
  /** The open search, whose results replace the user's recordings. */
  search: null as Search | null,
  /** Set once the stored list has been drawn: only then are further pages requested. */
  started: false,
  /** Recordings that are being reprocessed. */
  retrying: new Set<string>(),
});

const state = initial();

/** The user's recordings, as far as they are loaded. */
export let browse = new PagedList(paint);

/** Resets the list for the next user. */
export function forgetList(): void {
  browse = new PagedList(paint);
  Object.assign(state, initial());
  draw();
}

const currentList = () => (state.search ? state.search.list : browse);
export const currentSearch = () => state.search;

/** Never rejects: the list itself shows failures. */
export const refresh = (): Promise<unknown> => state.search?.refresh() ?? App.loadList().catch(() => undefined);

export function update(change: Partial<typeof state>): void {
  Object.assign(state, change);
  paint();
}

export function setRetrying(id: string, retrying: boolean): void {
  if (retrying) state.retrying.add(id);
  else state.retrying.delete(id);
  paint();
}

/** Recordings that are processed again. The list may still contain their previous failure. */
export const retrying = (): Set<string> =>
  new Set([
    ...state.retrying,
    ...pending
      .list()
      .filter(({ expiredAt }) => !expiredAt)
      .map(({ recId }) => recId),
  ]);

async function act(row: TaskRow, action: string): Promise<void> {
  const code = await tapOnce(`${row.key} ${action}`, () => import('./task-row-actions'));
  // The rows are read again after a failure too.
  await code?.runTaskAction(row, action).finally(() => readTasks(true));
}

/** Updates the rows of local work. False if nothing has changed: imports and uploads report every few seconds. */
export function takeTasks(): boolean {
  const tasks = taskRows();
  if (JSON.stringify(tasks) === JSON.stringify(state.tasks)) return false;
  state.tasks = tasks;
  return true;
}

/** Rebuilds the rows of local work. `device`: reads the device's stores first. */
export async function readTasks(device: boolean): Promise<void> {
  if (device) await readDevice();
  if (takeTasks()) paint();
}

const importAudio = () => imports.pick('reclib');
const openSearch = opener(() => import('./search').then(({ openSearch }) => openSearch));

/** The list is outdated because another screen was shown: it is drawn when the user comes back. */
let isOutdated = true;

export function catchUp(): void {
  if (isOutdated) draw();
}

export function paint(): void {
  isOutdated = activeView() !== 'rec';
  if (!isOutdated) draw();
}

function draw(): void {
  isOutdated = false;
  const host = $('.phone-rec-list')!;
  const { search } = state;
  // If the focused row disappears, the focus moves to the heading.
  keepingFocus(host, () => keepingPlace(host, () => render(
    html`<div class="kx-rl-ov is-inline open">
      <div class="kx-rl-browse" ?hidden=${!!search}>${search ? noChange : browseView()}</div>
      ${search?.view() ?? nothing}
      <div class="kx-rl-sentinel"></div>
    </div>`,
    host,
  )));
  if (!search && firstRows) (keepSteady ??= steadyTaps(firstRows))($('.kx-rl-body', host)!, firstRows);
  // A search covers the whole screen.
  document.documentElement.classList.toggle('kx-rl-searching', !!search);
  watchEnd(host, state.started && !isFirstFrame ? currentList() : null);
}

function browseView(): TemplateResult {
  const total = totalLine(browse) || (browse.records.length || browse.failed ? '' : '加载中…');
  return html`<header class="kx-rl-hd">
      <div class="tt">
        <h2 class="t1">录音库</h2>
        ${total ? html`<p class="t2">${total}</p>` : nothing}
      </div>
      <button
        type="button"
        class="icon-button"
        data-kx-import="1"
        aria-label="导入音频"
        title="导入音频"
        @click=${importAudio}
      >
        ${icon('upload')}
      </button>
      <button type="button" class="kx-rl-find sr" @click=${openSearch}>
        ${icon('search')}<span>搜索<span aria-hidden="true">录音</span></span>
      </button>
    </header>
    <div class="kx-rl-body">${body()}</div>
    ${footer(browse)}`;
}

let keepSteady: ReturnType<typeof steadyTaps> | undefined;
/** The keys of the first rows. When a new recording moves them, taps are ignored for a moment. */
let firstRows = '';
const FIRST = 20;

function body(): unknown {
  const { records } = browse;
  if (records.length > 0) {
    const busy = retrying();
    const sections = sectionsOf(records, state.tasks);
    firstRows = sections.flatMap(({ entries }) => entries).slice(0, FIRST).map(keyOf).join();
    return repeat(sections, ({ name }) => name, ({ name, entries }) => html`<section>
      ${sectionHead(name, entries.length)}
      <div class="kx-rl-card">${inBlocks(entries, BLOCK_SIZE).map((block, place) => blockOfRows(block, place, busy))}</div>
    </section>`);
  }
  const tasks =
    state.tasks.length > 0 &&
    html`<div class="kx-rl-card">${repeat(
      state.tasks,
      ({ key }) => key,
      (task) => taskRow(task, act),
    )}</div>`;
  return html`${tasks || nothing} ${browse.failed ? failure() : !browse.ended ? skeleton(3) : tasks ? nothing : empty()}`;
}

/** Rows per block. Smaller blocks appear at nearly every frame of a scroll; larger ones delay the frame. */
const BLOCK_SIZE = 16;
const ROW_HEIGHT = 66;

/** The first frame contains only the rows that it shows. */
let isFirstFrame = true;

export function drawRest(): void {
  isFirstFrame = false;
  paint();
}

function blockOfRows(entries: Entry[], place: number, busy: Set<string>): TemplateResult {
  const isDrawn = !isFirstFrame || place * BLOCK_SIZE * ROW_HEIGHT < innerHeight;
  const isBusy = (entry: Entry) => busy.has(keyOf(entry));
  // Only changed blocks are drawn again.
  const content = entries.flatMap((entry) => [entry.record ?? entry.task, isBusy(entry)]);
  const rows = guard([isDrawn, new Date().setHours(0, 0, 0, 0), currentNotes(), ...content], () =>
    isDrawn
      ? repeat(entries, keyOf, (entry) => (entry.record ? recordRow(entry.record, { busy: isBusy(entry) }) : taskRow(entry.task, act)))
      : nothing,
  );
  return html`<div class="kx-rl-rows" style="--rows: ${entries.length}">${rows}</div>`;
}

const keyOf = ({ record, task }: Entry) => record?.id ?? task!.key;

export const sectionHead = (name: string, count: number | string) =>
  html`<h3 class="kx-rl-sec">${name} · <span class="n">${count} 段</span></h3>`;

export const skeleton = (rows: number) => html`<div class="kx-rl-card" aria-hidden="true">
  ${Array.from({ length: rows }, () => html`<div class="kx-rl-sk">
    <i class="skeleton"></i><b class="skeleton"></b><s class="skeleton"></s>
  </div>`)}
</div>`;

const empty = () => html`<div class="state kx-rl-empty">
  ${icon('microphone')}
  <strong>还没有录音</strong>
  <span>开始一段新录音，或导入已有录音文件。</span>
  <div class="kx-rl-empty-actions">
    <button type="button" class="button" data-empty-act="record" @click=${() => $('.phone-recbtn')!.click()}>开始录音</button>
    <button type="button" class="button" data-empty-act="import" @click=${importAudio}>导入录音</button>
  </div>
</div>`;

async function retryFirst(): Promise<void> {
  await browse.loadMore();
  // Only the head of the list comes with the totals.
  if (!browse.failed) await refresh();
}

const failure = () => html`<div class="state kx-rl-empty">
  ${icon('warning')}
  <strong>录音库暂时无法加载</strong>
  <span>已有录音不会丢失，请稍后重试。</span>
  <button type="button" class="button primary" data-retry="1" @click=${retryFirst}>重试</button>
</div>`;

/** The line under the rows. */
export function footer(list: PagedList, atEnd = '· 没有更多了 ·'): TemplateResult | typeof nothing {
  if (list.records.length === 0) return nothing;
  return html`<div class="kx-rl-foot">
    ${list.loading
      ? html`<i class="kx-rl-spin"></i>加载更多…`
      : list.failed
        ? html`<button type="button" class="button quiet kx-rl-retry" data-retry="1" @click=${() => list.loadMore()}>加载失败 · 点此重试</button>`
        : list.ended
          ? atEnd
          : nothing}
  </div>`;
}
