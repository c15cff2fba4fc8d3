/*
 * Draws a start page with a summary, the most urgent things, suggested questions and links to the
 * main features. Its data has two sources: documents and figures that it reads itself, and the
 * runs and drafts of the shared briefing. Only when both are there are they combined into one set
 * of affairs, from which the texts and counts are derived. Until then the page shows a loading or
 * failure line, while questions and features can already be used.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { $, clipped, icon, iconInText, navigateTo, openRecord, type IconName, type Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { isOpenTodo, todos } from '../../core/todos';
import { API, read } from '../../net';
import { whenAvailable } from '../../shell';
import { briefing } from '../briefing';
import '../../core/ui/desk.css';
import { countDrafts, pendingOf } from '../runs/agent-run';
import { documentsOf, type DocumentEntry } from '../workspace/documents';
import { inShort, isNew, priorities, type Affairs } from './home-texts';
import { latestRuns } from './latest-runs';
import './home.css';

/**
 * The long label is for the large prompt buttons, the short one for the chips under the input
 * field. Both carry the same question in data-kx-ask.
 */
const PROMPTS: { icon: IconName; label: string; short: string; question: string }[] = [
  { icon: 'list', label: '总结关键决策', short: '总结决策', question: '总结我最近这次会议里达成的关键决策，逐条列出来。' },
  { icon: 'check', label: '提取待办+负责人', short: '提取待办', question: '从我最近的录音里提取所有待办事项，标注负责人和截止时间。' },
  { icon: 'chat', label: '起草跟进邮件', short: '起草邮件', question: '帮我起草一封会议跟进邮件给参会人，写清结论和各自的待办（先生成草稿，等我确认再发）。' },
  { icon: 'clock', label: '谁还没兑现', short: '查找承诺', question: '谁答应过的事情还没兑现？按逾期时间从早到晚列出来。' },
];

/**
 * Repeats the prompts under their short names, so a changed question changes in both places.
 */
const CHIPS = [
  ...PROMPTS.map(({ short, question }) => ({ label: short, question })),
  { label: '生成周报', question: '根据我本周的录音，生成一份工作周报：进展、决策、待办、风险。' },
  { label: '跨会串联', question: '把我最近几次会议里同一主题的讨论串联起来，理出脉络和结论。' },
];

/** Data that only this page reads; the rest comes from the briefing. */
type Own = Pick<Affairs, 'documents' | 'meetings' | 'overdue'>;

/** The assistant's earlier home: a summary, priorities and suggested questions. */
export function enter(visit: Visit): void {
  // Holds either the data or a word for the state; the template tells them apart by type.
  let own: Own | 'loading' | 'failed' = 'loading';
  // `load` is declared further down, so it is wrapped in a function that runs on a click. Using it
  // directly here would fail before its declaration is reached.
  const draw = keepDrawn(visit, () => home(own, () => void load()), 'briefing-changed', 'todos-changed');
  const load = async () => {
    // Also set on a retry, so the failure message gives way to the loading line at once.
    own = 'loading';
    draw();
    // Turning a failed read into undefined keeps Promise.all from giving up early, so the
    // briefing's refresh is awaited too.
    const [found, isKnown] = await Promise.all([readOwn().catch(() => undefined), briefing.refresh()]);
    // The page's own data is required, but a briefing from an earlier refresh will do: if the
    // refresh reports no success and briefing.now is still set, the page is shown with that.
    own = found && (isKnown || briefing.now) ? found : 'failed';
    draw();
  };
  void load();
}

async function readOwn(): Promise<Own> {
  // Both answers are needed; if one read fails in the end, the whole result is rejected and the
  // page shows its failure line.
  const [{ artifacts }, portrait] = await Promise.all([
    read<{ artifacts?: DocumentEntry[] }>(API.wsArtifacts('all'), { retries: 2 }),
    read<{ total_meetings?: number; overdue_commitments?: number }>(API.aggPortrait, { retries: 2 }),
  ]);
  // Missing or non-numeric figures become NaN in Number and then 0, so the texts never contain
  // NaN.
  return {
    documents: documentsOf(artifacts),
    meetings: Number(portrait.total_meetings) || 0,
    overdue: Number(portrait.overdue_commitments) || 0,
  };
}

function home(own: Own | 'loading' | 'failed', retry: () => void): TemplateResult {
  const about = briefing.now;
  // The briefing's own number wins, even if it is 0; the drafts in the runs are counted only when
  // that number is missing.
  const pending = about?.pending ?? countDrafts(about?.runs ?? []);
  // The type check rules out the words 'loading' and 'failed'. Without a briefing the affairs stay
  // undefined too, as a count of 0 would claim something not yet known.
  const affairs = typeof own === 'object' && about
    ? { ...own, pending, todos: (todos.list ?? []).map(todos.now), runs: about.runs.length }
    : undefined;
  // Stays falsy while the data is missing, so nobody is greeted as a newcomer during loading.
  const newcomer = affairs && isNew(affairs);
  // A newcomer gets the welcome text in place of the summary, and no pending or priority blocks.
  // The feature cards are drawn in each state; without affairs their counts are undefined and the
  // badges disappear.
  return html`<div id="kx-agx-actionbar">
      <section class="card kx-agx-askc">
        <h2>${icon('spark')}和 AI 对话</h2>
        <button type="button" class="field" id="kx-agx-askbig" data-kx-ask="">说一句它就办：起草 · 待办 · 总结 · 建项目…${icon('forward')}</button>
        <div id="kx-agx-qchips">${CHIPS.map(({ label, question }) =>
          html`<button type="button" class="chip" data-kx-ask=${question}>${label}</button>`)}</div>
      </section>
      <div id="kx-agx-brief">${affairs
        ? (newcomer ? welcome() : inShort(affairs))
        : own === 'failed' ? failure(retry) : '正在汇总你的工作进展…'}</div>
      ${affairs && !newcomer ? html`${waiting(affairs)}${first(affairs)}` : nothing}
      <h2 id="kx-agx-prompts-h">${newcomer ? 'AI 能帮你做什么 · 先试试看' : '快捷追问 · 一键让 AI 办事'}</h2>
      <div id="kx-agx-prompts">${PROMPTS.map(({ icon: sign, label, question }) =>
        html`<button type="button" class="chip" data-kx-ask=${question} data-kx-ask-label=${label}>${icon(sign)}${label}</button>`)}</div>
    </div>
    <h2>全部功能</h2>
    <div class="kx-agx-core">
      ${feature('chat', '智能对话', '问纪要 · 让 AI 办事', 'chat')}
      <button type="button" class="card" id="kx-agx-draft" @click=${beginDraft}>
        ${featureName('edit', '智能起草', '邮件/消息 · 待你确认', affairs?.documents.filter(({ kind }) => kind?.startsWith('draft')).length)}
      </button>
      ${feature('check', '待办中心', '跨录音聚合', 'todohub', affairs?.todos.filter(isOpenTodo).length)}
      ${feature('document', '产出管理', '内容 · 项目 · 日历', 'outputhub', affairs?.documents.length)}
    </div>
    ${about?.runs.length ? html`<h2>最近 AI 产出</h2><ul id="kx-agx-recent" class="desk-rows">${latestRuns(about.runs)}</ul>` : nothing}`;
}

const welcome = () => html`还没有录音。录一场会议，AI 自动帮你出纪要、提取待办、起草跟进邮件——结束就能用。<button type="button" class="button primary"
  data-proto-go="rec">开始第一场录音</button>`;

const failure = (retry: () => void) => html`加载失败，请检查网络<button type="button" class="button" @click=${retry}>重试</button>`;

function feature(sign: IconName, name: string, about: string, view: string, count = 0): TemplateResult {
  return html`<button type="button" class="card" data-proto-go=${view}>${featureName(sign, name, about, count)}</button>`;
}

/**
 * No badge for 0, the exact number up to 99, and "99+" from 100 on, which keeps the badge narrow.
 */
const featureName = (sign: IconName, name: string, about: string, count = 0) =>
  html`${icon(sign)}<span>${name}<small>${about}</small></span>${count
    ? html`<span class="badge">${count > 99 ? '99+' : count}</span>`
    : nothing}`;

/** Opens the chat with the beginning of a request, unless the user has typed a question there. */
function beginDraft(): void {
  // Comes first, since the input field belongs to the chat and may not exist before that view is
  // opened.
  navigateTo('chat');
  // The field is looked up through a function, so that it can be searched for again; `??
  // undefined` turns the null of a failed search into undefined.
  whenAvailable(() => $<HTMLTextAreaElement>('#kx-chat-input') ?? undefined, (input) => {
    // Assigns only if the field is empty, so a question that was already typed stays.
    input.value ||= '帮我起草一封对外邮件/消息：';
    input.focus();
    // Puts the caret behind the text, where the user goes on writing.
    input.setSelectionRange(input.value.length, input.value.length);
  });
}

function waiting({ pending, todos, documents }: Affairs): TemplateResult | typeof nothing {
  const open = todos.filter(isOpenTodo);
  const important = open.filter(({ risk_level }) => risk_level === 'L2').length;
  if (pending + open.length + documents.length === 0) return nothing;
  return html`<h2>待你处理</h2>
    <div id="kx-agx-pend-slot">
      <button type="button" class="card kx-agx-confirm-entry ${pending ? 'warn' : ''}" @click=${openApprovals}><b>${pending}</b>待确认</button>
      <button type="button" class="card"
        data-proto-go="todohub"><b>${open.length}</b>待办${important ? html`<small>含 ${important} 项重要</small>` : nothing}</button>
      <button type="button" class="card" data-proto-go="outputhub"><b>${documents.length}</b>产出</button>
    </div>`;
}

function first(affairs: Affairs): TemplateResult | typeof nothing {
  const rows = priorities(affairs);
  if (rows.length === 0) return nothing;
  // 'approvals' is no view to navigate to but a sign to look for the recording with drafts; the
  // other targets are passed on as views. Long texts are clipped to 34.
  return html`<h2>优先处理</h2>
    <div id="kx-agx-focus-slot" class="desk-rows">
      ${rows.map(({ text, action, tone, to }) =>
        html`<button type="button" class="desk-row" @click=${() => (to === 'approvals' ? openApprovals() : navigateTo(to))}>
        <span class="body">${clipped(text, 34)}</span><span class="chip ${tone}">${action}${iconInText('forward')}</span>
      </button>`)}
    </div>`;
}

/** Opens the drafts of the first recording that has some; without any, the list of documents. */
async function openApprovals(): Promise<void> {
  const run = briefing.now?.runs.find((one) => pendingOf(one) > 0);
  // The list of documents is the way out in three cases: no run has drafts, the run has no
  // recording, or opening the recording yields a falsy result.
  if (!run?.record_id || !(await openRecord(run.record_id, 'confirm'))) navigateTo('outputhub');
}
