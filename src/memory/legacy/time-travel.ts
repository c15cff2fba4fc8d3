/*
 * Opens a sheet at once, then fills it with a report on one person, optionally narrowed to a
 * topic. The sheet's signal ends the request when the sheet is closed, and its close function is
 * handed down to the links of the meetings. Most fields of the report are optional, so each
 * section brings its own text for when there is nothing to show.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { beginningOf, fmtWhen, icon } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import '../../core/ui/desk.css';
import { API, listOf, read } from '../../net';
import { link, rows } from '../drill';
import './time-travel.css';

interface Meeting {
  id?: string;
  title?: string;
  created_at?: string | number;
  summary?: string;
  /**
   * Entries come as plain strings or as objects whose text may be in either field; chips accepts
   * both forms.
   */
  decisions?: (string | { text?: string; content?: string })[];
  todos?: (string | { title?: string; content?: string })[];
}

interface Step {
  content?: string;
  title?: string;
  status?: string;
  made_at?: string | number;
  evidence_count?: number;
  reversal_of?: string;
}

interface Report {
  meetings_count?: number;
  timeline?: Meeting[];
  commitments_evolution?: Step[];
  decisions_evolution?: Step[];
  narrative?: string;
  attitude_narrative?: string;
}

const DAYS = 365;
const MOST_CHIPS = 3;

const STATES: { [status: string]: [name: string, tone: string] } = {
  fulfilled: ['已兑现', 'accent'],
  pending: ['进行中', 'warn'],
  overdue: ['逾期', 'danger'],
  abandoned: ['放弃', ''],
};

/** A year with one person: meetings, commitments and decisions. */
export async function openTimeTravel(person = '', topic = ''): Promise<void> {
  // Opened before the request, so that the user sees the loading state and can cancel by closing
  // the sheet.
  const sheet = openSheet({ title: `${person} · 过去 ${DAYS} 天`, sub: '加载中…', name: 'kx-time-travel' });
  const report = await read<Report>(API.timeTravel(person, topic, DAYS), { signal: sheet.signal }).catch(() => undefined);
  // Closing the sheet aborts the request, which also ends as undefined. Without this check, that
  // would be treated as a failure to load.
  if (sheet.signal.aborted) return;
  if (!report) return sheet.update(html`<p class="desk-none" role="alert">数据加载失败，请稍后再试</p>`, { sub: '加载失败' });
  // A reported count of 0 is kept. The timeline's length stands in only if the count is missing.
  const count = report.meetings_count ?? listOf(report.timeline).length;
  sheet.update(content(report, sheet.close), { sub: `${count} 次会议${topic ? ` · 话题：${topic}` : ''}` });
}

function content(report: Report, close: () => void): TemplateResult {
  // A narrative of nothing but spaces is empty after trimming, so the next one is tried, and then
  // the placeholder text.
  const narrative = report.narrative?.trim() || report.attitude_narrative?.trim();
  return html`<div class="drill travel">
    <h3>${icon('spark')}态度演化叙事</h3>
    <p>${narrative || '暂未生成（数据还在沉淀，跑几次 agent 后即可）'}</p>
    <h3>时间轴 · 会议</h3>
    <div id="kx-tt-timeline">${rows(listOf(report.timeline), '这段时间内没有相关会议', (entry, index) => meeting(entry, index, close))}</div>
    <h3>承诺演化</h3>
    <div id="kx-tt-comm">${rows(listOf(report.commitments_evolution, { numbers: ['evidence_count'] }), '没有承诺演化', promise)}</div>
    <h3>决策演化</h3>
    <div id="kx-tt-dec">${rows(listOf(report.decisions_evolution), '没有决策演化', decision)}</div>
  </div>`;
}

/**
 * The position is counted from 1 in the order received. The summary and the chips are built
 * separately, as additional content for the link.
 */
function meeting({ id, title, created_at, summary, decisions, todos }: Meeting, index: number, close: () => void): TemplateResult {
  const more = html`${summary ? html`<span class="why">${beginningOf(summary, 160)}</span>` : nothing}
    ${chips('决策', decisions, (one) => one.text || one.content)}${chips('待办', todos, (one) => one.title || one.content)}`;
  return link(id, html`<b class="step">${index + 1}</b>${title || '未命名会议'}`, [fmtWhen(created_at)], { more, close });
}

function chips<Entry extends object>(
  name: string,
  entries: (string | Entry)[] = [],
  textOf: (entry: Entry) => string | undefined,
): TemplateResult | typeof nothing {
  // Without entries, the name of the group is left out too.
  if (entries.length === 0) return nothing;
  const texts = entries.slice(0, MOST_CHIPS).map((entry) => (typeof entry === 'string' ? entry : textOf(entry)) ?? '');
  return html`<span class="chips">${name} ${texts.map((text) => html`<span class="chip">${beginningOf(text, 40)}</span>`)}</span>`;
}

function promise({ content, title, status = 'pending', made_at, evidence_count }: Step): TemplateResult {
  // Looks at own keys only, so a status such as 'constructor' does not find an inherited property.
  // An unknown status is shown as received, with the tone 'other'.
  const [name, tone] = Object.hasOwn(STATES, status) ? STATES[status]! : [status, 'other'];
  return html`<li class="${tone}">
    ${beginningOf(content || title || '', 80)}<small>${facts(name, fmtWhen(made_at), evidence_count && `${evidence_count} 段证据`)}</small>
  </li>`;
}

/**
 * A decision that reverses an earlier one is marked in the list and quotes the beginning of the
 * earlier text. Unlike that of a commitment, its status is shown untranslated.
 */
function decision({ content, title, made_at, status, reversal_of }: Step): TemplateResult {
  return html`<li class="${reversal_of ? 'danger' : ''}">
    ${beginningOf(content || title || '', 100)}<small>${facts(fmtWhen(made_at), status)}</small>
    ${reversal_of ? html`<small class="late">↻ 反转：${beginningOf(reversal_of, 40)}</small>` : nothing}
  </li>`;
}

/**
 * Drops empty parts together with their separators. An evidence count of 0 arrives here as 0 and
 * disappears in the same way.
 */
const facts = (...all: (string | number | undefined)[]) => all.filter(Boolean).join(' · ');
