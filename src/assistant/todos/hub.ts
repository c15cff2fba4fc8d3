import { html, nothing, render, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { keyed } from 'lit-html/directives/keyed.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, App, icon, iconInText, on, type Visit } from '../../core';
import { takeWish } from '../../core/places/take-wish';
import { screenHead } from '../../core/ui/screen-head';
import { isOpenTodo, todoKey, todos, type Todo } from '../../core/todos';
import { aiNote } from '../../core/ui/ai-mark';
import { longList } from '../../core/lists/long-list';
import { glidingRows } from '../../core/ui/glide';
import { keepingRowFocus } from '../../core/ui/keeping-row-focus';
import { awaited } from '../../core/ui/state';
import { steadyTaps } from '../../core/ui/steady-taps';
import { briefing } from '../briefing';
import { onReturn } from '../../core/moments/on-return';
import { rowBlocks } from '../row-blocks';
import { countDrafts, isAwaiting, type RunSummary } from '../runs/agent-run';
import { openDraft } from './draft-page';
import './hub.css';
import { todoRow } from './row';

// The todos of all recordings by due day, with the drafts that wait for a decision.

type Filter = 'today' | 'week' | 'later' | 'done';

/** Kept until the page is reloaded. */
let filter: Filter = 'today';
/**
 * Decides what a list without rows means: still waiting while this is true, failed once it is
 * false. Only load sets it; the quiet reads on a new day or on return don't.
 */
let isLoading = false;
/** Whether all of today's todos are shown, not only the first few. */
let isAllShown = false;

const FIRST_TODAY = 5;
const MOST_DONE = 30;

function listed(all: Todo[], part = filter): Todo[] {
  const due = (...buckets: Todo['bucket'][]) => buckets.flatMap((bucket) => all.filter((todo) => isOpenTodo(todo) && todo.bucket === bucket));
  switch (part) {
    case 'today': return due('overdue', 'today');
    case 'week': return due('week');
    case 'later': return due('later', 'undated');
    case 'done': return all.map(todos.now).filter(({ status }) => status === 'done')
      .sort((one, other) => todos.ticked.lastIndexOf(other.id) - todos.ticked.lastIndexOf(one.id)).slice(0, MOST_DONE);
  }
}

const listedDrafts = () => (filter === 'today' ? (briefing.now?.runs ?? []).filter(isAwaiting) : []);

/** The number of drafts whose runs are too old for the service's list. Only messages lead to them. */
function countOlderDrafts(): number {
  // With 7 pending and 5 in the listed runs, 2 are older. Never below zero, should the list hold
  // more than the total. After a read of the drafts that didn't succeed, the difference would mean
  // nothing, so it counts as 0.
  const { runs = [], pending = 0 } = briefing.now ?? {};
  const isKnown = filter === 'today' && briefing.outcome.drafts === 'read';
  return isKnown ? Math.max(0, pending - countDrafts(runs)) : 0;
}

export const readHub = () => Promise.allSettled([todos.load(), briefing.refreshRuns()]);

export function enter(visit: Visit): void {
  const { view, signal, returning } = visit;
  const returnToPlace = longList(visit);
  const keepSteady = steadyTaps();
  // On the way back the list stays unfolded, or the place to return to might lie among rows that
  // aren't drawn.
  if (!returning) isAllShown = false;
  const wish = takeWish(visit);
  if (wish) filter = 'today';
  // A message doesn't tell which draft of the general chat it is about.
  if (wish === 'drafts') void openDraft({}, true);
  const paint = () => {
    // A read begun by load may end after the user has left, and its last paint isn't bound to the
    // signal.
    if (signal.aborted) return;
    glidingRows(view, '.desk-rows li', () => keepingRowFocus(view, '.desk-rows li', () => render(hub(choose, showAll, load), view)));
    const shown = listed(todos.list ?? []);
    keepSteady($('.od-th-list', view)!, [...shown.map(todoKey), listedDrafts().length].join());
  };
  const choose = (chosen: Filter) => {
    filter = chosen;
    paint();
  };
  const showAll = () => {
    isAllShown = true;
    paint();
  };
  on('todos-changed', paint, signal);
  on('briefing-changed', paint, signal);
  on('new-day', readHub, signal);
  onReturn(readHub, signal);
  // paint hands load, choose and showAll to the template, so it must not run before all three
  // constants are set.
  const load = () => {
    isLoading = true;
    paint();
    void readHub().then(() => {
      isLoading = false;
      paint();
    });
  };
  // load paints at once, before any reply, so the rows already known are in place when
  // returnToPlace runs.
  load();
  returnToPlace();
}

function hub(choose: (filter: Filter) => void, showAll: () => void, retry: () => void): TemplateResult {
  const all = todos.list;
  const { today = 0, overdue = 0, week = 0, later = 0, undated = 0 } = todos.counts;
  /** Before the first read, the counts are unknown. */
  const counted = (word: string, count: number) => (todos.areWhole ? `${word} ${count}` : word);
  // What is overdue is on today's list and in its chip's figure.
  const figures = `${overdue ? `逾期 ${overdue} 件 · ` : ''}今天 ${today} 件 · 待办共 ${(all ?? []).map(todos.now).filter(isOpenTodo).length}`;
  const chip = (value: Filter, text: string) =>
    html`<button type="button" class="chip ${filter === value ? 'accent' : ''}" data-f=${value} aria-pressed=${filter === value}
      @click=${() => choose(value)}>${text}</button>`;
  return html`<div class="od-todo-root">
    ${screenHead({
      title: '待办中心',
      sub: html`<span class="od-th-sub">${todos.areWhole ? figures : isLoading ? '加载中…' : ''}</span>`,
      back: 'agent',
    })}
    <div class="od-th-filters">
      ${all
        ? [
            chip('today', counted('今天', today + overdue)),
            chip('week', counted('本周', week)),
            chip('later', counted('以后', later + undated)),
          ]
        : nothing}
      <button type="button" class="done" data-f="done" aria-pressed=${filter === 'done'}
        @click=${() => choose('done')}>已办${iconInText('forward')}</button>
    </div>
    ${list(listed(all ?? []), choose, showAll, retry)}
    ${aiNote('foot')}
  </div>`;
}

const failure = (retry: () => void) =>
  html`<div class="state od-th-list">${icon('warning')}<strong>加载失败</strong>
    <button type="button" class="button primary" @click=${retry}>重试</button></div>`;

/** New todos have no day: the part for today would seem to say that there are none. */
function emptyPart(choose: (filter: Filter) => void): TemplateResult {
  const open = (todos.list ?? []).map(todos.now);
  const full = ([['today', '今天'], ['week', '本周'], ['later', '以后']] as const).filter(([part]) => listed(open, part).length > 0);
  const places = full.map(([part, name]) => `「${name}」有 ${listed(open, part).length} 件`).join('，');
  return html`<div class="desk-rows od-th-list">
    <p class="desk-none">这里空空如也 · ${places || '录音或对话后自动生成'}</p>
    ${full[0]
      ? html`<ul class="row-block"><li><button type="button" class="more" @click=${() => choose(full[0]![0])}>去看看</button></li></ul>`
      : nothing}
  </div>`;
}

function list(shown: Todo[], choose: (filter: Filter) => void, showAll: () => void, retry: () => void): TemplateResult {
  const drafts = listedDrafts();
  const older = countOlderDrafts();
  if (shown.length + drafts.length + older === 0) {
    if (todos.areWhole && !(filter === 'today' && briefing.outcome.drafts === 'failed')) {
      return emptyPart(choose);
    }
    return isLoading ? awaited(undefined, 'desk-none od-th-list') : failure(retry);
  }
  const readonly = filter === 'done';
  const row = (todo: Todo) => todoRow(todo, { readonly });
  const rows = (some: Todo[]) =>
    rowBlocks(some.map(todos.now), (block) => guard([readonly, ...block], () => repeat(block, ({ id }) => id, row)));
  // Only today's part is folded; for the others nothing is left over and the button for the rest
  // doesn't appear.
  const first = filter === 'today' ? FIRST_TODAY : shown.length;
  const rest = shown.slice(first);
  return html`<div class="desk-rows od-th-list">
    ${keyed(filter, rows(shown.slice(0, first)))}
    ${rowBlocks(drafts, (block) => block.map(draftRow))}
    ${older
      ? html`<button type="button" class="more" @click=${() => App.openMessages()}>另有 ${older} 份更早的草稿 · 在消息中心查看</button>`
      : nothing}
    ${isAllShown ? rows(rest) : nothing}
    ${!isAllShown && rest.length
      ? html`<ul class="row-block"><li><button type="button" class="more" @click=${showAll}>还有 ${rest.length} 件</button></li></ul>`
      : nothing}
    ${todos.hasFailed && !isLoading ? html`<button type="button" class="desk-none" @click=${retry}>待办没有更新 · 点此重试</button>` : nothing}
  </div>`;
}

/**
 * One row stands for a run, however many drafts wait in it. The whole summary goes to openDraft,
 * which finds the draft by role and time; without a record_id it is one of the general chat.
 */
function draftRow(run: RunSummary): TemplateResult {
  const { record_id, record_title } = run;
  return html`<li>
    <button type="button" class="desk-row od-r" data-apr=${record_id ?? ''} @click=${() => void openDraft(run)}>
      <span class="od-ric warn">${icon('warning')}</span>
      <span class="body"><span class="t">发送：${record_title || 'AI 起草'}</span><span
        class="d">AI 已起草${record_title ? ` · 来自 ${record_title}` : ''}</span></span>
      <span class="chip warn">需确认</span>
    </button>
  </li>`;
}
