import { html, nothing, render, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, icon, iconInText, navigateTo, on, withLoaderBar, type Visit } from '../../core';
import { isOpenTodo, todoKey, todos } from '../../core/todos';
import { aiNote } from '../../core/ui/ai-mark';
import { avatar } from '../../core/ui/avatar';
import { briefing, type Briefing, type Initiative, type TopicStat } from '../briefing';
import '../../core/ui/desk.css';
import { glidingRows } from '../../core/ui/glide';
import { keepingRowFocus } from '../../core/ui/keeping-row-focus';
import { awaited } from '../../core/ui/state';
import { steadyTaps } from '../../core/ui/steady-taps';
import type { Place } from '../../core/places/place';
import { askAloud } from '../chat/ask-aloud';
import { onReturn } from '../../core/moments/on-return';
import { isAwaiting, type RunSummary } from '../runs/agent-run';
import { todoRow } from '../todos/row';
import './feed.css';
import { firstTodos, initiativeDue, initiativeText, openFollowUps, peopleLine, personOf, runTitle, topicLine, topicOf, type Item } from './texts';

const MOST_ROWS = 3;

const RECENT =
  '请先调用 search_memory 检索我最近一周（since=7天前, until=今天）的记录，再基于检索结果回答，不要仅凭已有摘要作答。'
  + '输出分两段：【待办】逐条列出未完成事项，标注负责人与截止时间；【要点】概括这一周的关键结论。'
  + '每段都要标明信息来自哪条录音。若检索后确实没有有效待办，就如实说明「没有检索到有效待办」，不要编造。';
const DRAFT = '根据最近需要跟进的待办，帮我起草一封简洁、可直接确认的跟进回复';

/** The assistant's tab: due todos, drafts and follow-ups, then people and topics. */
export function enter({ view, signal }: Visit): void {
  // Made once per visit and called after each paint, so that it can compare a list with the one
  // before.
  const keepSteady = steadyTaps();
  const paint = () => {
    if (signal.aborted) return;
    // The render is handed to both wrappers as a callback, since each has to act around the moment
    // in which the rows change.
    glidingRows(view, '.od-r', () => keepingRowFocus(view, '.od-r', () => render(feed(briefing.now), view)));
    // Read after the render, and only from the upper list: the topic rows share the class `od-r`
    // but don't belong to it.
    const rows = view.querySelectorAll<HTMLElement>('#od-ag-top .od-r');
    keepSteady($('#od-ag-top', view)!, Array.from(rows, ({ dataset: { td } }) => td && todoKey(todos.find(td)!)).join());
  };
  on('briefing-changed', paint, signal);
  on('todos-changed', paint, signal);
  // Shows at once what the briefing already holds, or else the loading state. The listeners come
  // first, so that a change announced by the refresh below is painted too.
  paint();
  void briefing.refresh();
  // A read that began without a network may still be under way, and fail: then the next one counts.
  onReturn(async () => (await briefing.refresh()) || briefing.refresh(), signal);
  on('new-day', () => briefing.refresh(true), signal);
  on('assistant-worked', () => void briefing.refresh(), signal);
  on('pending-changed', ({ state }) => state === 'done' && void briefing.refresh(), signal);
}

function feed(about: Briefing | undefined): TemplateResult {
  const open = (todos.list ?? []).map(todos.now).filter(isOpenTodo).length;
  const total = about && todos.areWhole ? open + (about.pending ?? 0) : 0;
  return html`<div class="od-ag-feed">
    <section class="card od-askcard">
      <button type="button" class="prompt" data-kx-ask="">${icon('spark')}<span>问问你的记录…</span></button>
      <div class="line">
        <button type="button" data-kx-ask=${RECENT}>近期总结</button><i
          aria-hidden="true">·</i><button type="button" data-kx-ask=${DRAFT}>起草跟进</button>
        <button type="button" class="icon-button od-amic" aria-label="语音输入" @click=${askAloud}>${icon('microphone')}</button>
        <button type="button" class="icon-button send" data-kx-ask="" aria-label="打开对话">${icon('up')}</button>
      </div>
      ${aiNote('ask')}
    </section>

    <div class="desk-head">
      <h2>今日待处理</h2>
      <button type="button" id="od-ag-thlink"
        @click=${() => navigateTo('todohub')}>待办中心${total ? ` · ${total}` : ''}${iconInText('forward')}</button>
    </div>
    <div id="od-ag-top" class="desk-rows">${about ? matters(about) : LOADING}</div>

    <div class="desk-head">
      <h2>记忆脉络</h2>
      <button type="button" @click=${() => navigateTo('memory')}>全部${iconInText('forward')}</button>
    </div>
    <div class="desk-rows">
      <div id="od-ag-avas" class="desk-row">${people(about)}</div>
      <div id="od-ag-topics">${about?.topics.slice(0, 2).map((topic) => topicRow(topic, about))}</div>
    </div>
  </div>`;
}

/**
 * Must stand above `NO_MATTERS`, which reads it as soon as the module loads.
 */
const LOADING = awaited(undefined, 'desk-none');

/** Shown in place of an empty list, by the outcome of its reads. */
const NO_MATTERS = {
  loading: LOADING,
  failed: html`<button type="button" class="desk-none"
    @click=${() => void withLoaderBar('正在加载', briefing.refresh(true))}>待处理事项没有加载出来 · 点此重试</button>`,
  read: html`<p class="desk-none">暂无待处理事项 · 录音或对话后自动生成</p>`,
};

function matters(about: Briefing): TemplateResult {
  const run = about.runs.find(isAwaiting);
  // Finds the first follow-up that has a text, as the row's title would otherwise end after its
  // prefix.
  const initiative = openFollowUps(about).find(initiativeText);
  const rows = [run && runRow(run, about), initiative && initiativeRow(initiative, about, run ? 1 : 0)].filter(Boolean);
  // A ticked todo stays in the list, ticked, until the list is read again.
  const first = firstTodos(todos.list ?? [], MOST_ROWS - rows.length);
  if (rows.length + first.length === 0) return NO_MATTERS[briefing.outcome.matters];
  return html`${rows}<ul>${repeat(first, ({ id }) => id, (todo) => todoRow(todos.now(todo)))}</ul>`;
}

/**
 * Missing facts are dropped before joining, so no separator is left over: a title and a topic
 * alone give "title · 话题「topic」". The fallback text appears only when there is no fact at all.
 */
function matterRow(item: Item, about: Briefing, index: number, tag: TemplateResult, to: Place, lead?: string): TemplateResult {
  const topic = topicOf(about, item);
  const facts = [lead, item.record_title, topic && `话题「${topic}」`].filter(Boolean).join(' · ');
  return html`<button type="button" class="desk-row od-r" data-go=${to.view} @click=${() => navigateTo(to.view, to.of)}>
    ${avatar(personOf(about, item), index)}
    <span class="body"><span class="t">${item.title}</span><span class="d">${facts || '跨录音聚合'}</span></span>
    ${tag}
  </button>`;
}

/**
 * The lead is a fact in itself, so the fallback text of `matterRow` never shows here.
 */
function runRow(run: RunSummary, about: Briefing): TemplateResult {
  const item = { title: runTitle(about, run), record_title: run.record_title };
  return matterRow(item, about, 0, html`<span class="chip warn">需确认</span>`, { view: 'todohub', of: 'today' }, 'AI 已起草');
}

/**
 * `index` is the row's place in the list, 1 below a run and otherwise 0, and goes to the avatar.
 * Without a target, the view opens with no particular commitment.
 */
function initiativeRow(initiative: Initiative, about: Briefing, index: number): TemplateResult {
  const { text, tone } = initiativeDue(initiative);
  const item = { title: `承诺：${initiativeText(initiative)}`, record_title: initiative.record_title, owner: initiative.owner };
  // The list of todos has the drafts, but no follow-ups.
  const to = { view: 'initiatives', of: initiative.target?.commitment_id };
  return matterRow(item, about, index, html`<span class="chip ${tone}">${text}</span>`, to);
}

/**
 * An undefined briefing and one without people look the same here; only a failed read gets other
 * words. The number counts all people, while at most four get an avatar: of 7 people, 4 are shown
 * beside "7 位".
 */
function people(about: Briefing | undefined): TemplateResult {
  if (!about?.people.length) {
    const [state, more] = briefing.outcome.people === 'failed' ? ['记忆没有加载出来', '联网后会自动更新'] : ['记忆构建中', '随录音与对话自动沉淀'];
    return html`<span class="body"><b class="t">${state}</b><span class="d">${more}</span></span>`;
  }
  return html`<span class="avatars">
      ${about.people.slice(0, 4).map(({ name }, index) =>
        html`<button type="button" data-person=${name} aria-label=${name}
          @click=${() => navigateTo('person', name)}>${avatar(name, index)}</button>`)}
    </span>
    <span class="body"><b class="t">${about.people.length} 位高频联系人</b><span
      class="d">${peopleLine(about, (todos.list ?? []).map(todos.now))}</span></span>`;
}

/**
 * Has no click handler of its own: the question travels in `data-kx-ask`, as on the ask card.
 * `people` is the briefing's list here and hides the function above. A count of 0 must become
 * `nothing`, since lit would print a bare 0.
 */
function topicRow(topic: TopicStat, { recents, people }: Briefing): TemplateResult {
  const { name, count } = topic;
  return html`<button type="button" class="desk-row od-r" data-kx-ask=${`「${name}」相关的最新结论是什么？`} data-kx-ask-label=${`「${name}」相关的最新结论是什么？`}>
    <span class="od-ric">${icon('topic')}</span>
    <span class="body"><span class="t">${name}</span><span class="d">${topicLine(topic, recents, people)}</span></span>
    ${count ? html`<span class="chip accent">${count} 段</span>` : nothing}
  </button>`;
}
