/*
 * Shows a short list of projects and one of recent days, each cut to a fixed length with a link to
 * the full view. Both are read in parallel and drawn once both requests have settled. If one
 * fails, the other is still shown, together with an offer to retry that reads both again.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { fmtTime, fmtWeekday, fmtWhen, icon, navigateTo, openRecord, parseTime, type Visit } from '../../core';
import { unread } from '../../core/ui/state';
import '../../core/ui/desk.css';
import { API, listOf, read } from '../../net';
import './inline.css';

interface Project {
  name?: string;
  owner?: string;
  confirmed_at?: string | number;
}

interface Day {
  day: string;
  count?: number;
  records?: { id: string; title?: string; created_at?: string | number; decisions_count?: number; todos_count?: number }[];
}

const MOST_PROJECTS = 5;
const MOST_DAYS = 7;
const MOST_A_DAY = 3;

/** Short lists of projects and recent days, with links to the full ones. */
export function enter({ view, signal }: Visit): void {
  const load = async () => {
    // A failure becomes undefined, which the drawing below tells from an empty answer.
    const ask = <Data extends object>(address: string) => read<Data>(address, { signal }).catch(() => undefined);
    render(html`<p class="desk-none">加载中…</p>`, view);
    const [work, time] = await Promise.all([ask<{ projects?: Project[] }>(API.wsProjects), ask<{ days?: Day[] }>(API.wsTimeline)]);
    // The view may already belong to another page once the visit has ended, so nothing more is
    // drawn into it.
    if (signal.aborted) return;
    render(
      html`${work ? projects(listOf(work.projects)) : nothing}${time ? timeline(listOf(time.days, { numbers: ['count'] })) : nothing}
        ${work && time ? nothing : unread(load)}`,
      view,
    );
  };
  void load();
}

const head = (title: string, count: string) => html`<div class="desk-head"><h2>${title}</h2><small>${count}</small></div>`;
const more = (text: string, view: string) => html`<button type="button" class="more" @click=${() => navigateTo(view)}>${text} ›</button>`;

/**
 * Without projects the whole section is left out, whereas the timeline keeps its heading and says
 * that there is nothing. The link to the full list appears from the sixth project on.
 */
function projects(all: Project[]): TemplateResult | typeof nothing {
  if (all.length === 0) return nothing;
  return html`<section id="kx-mem-proj">
    ${head('项目脉络', `${all.length} 个`)}
    <ul class="desk-rows">${all.slice(0, MOST_PROJECTS).map(({ name, owner, confirmed_at }) => html`<li class="desk-row">
      <span class="od-ric">${icon('flag')}</span>
      <span class="body">
        <span class="t">${name || '未命名'}</span>
        <span class="d">负责人 ${owner || '-'} · ${confirmed_at ? `${fmtWhen(confirmed_at)} 确认` : '待批准'}</span>
      </span>
    </li>`)}</ul>
    ${all.length > MOST_PROJECTS ? more(`查看全部 ${all.length} 个`, 'projects') : nothing}
  </section>`;
}

/**
 * The total adds up the counts of all days received, including those beyond the seven that are
 * drawn: counts of 3, 0 and 5 give 8.
 */
function timeline(days: Day[]): TemplateResult {
  return html`<section id="kx-mem-tl">
    ${head('时间脉络 · 近 7 天', `${days.reduce((sum, { count = 0 }) => sum + count, 0)} 条`)}
    ${days.length ? days.slice(0, MOST_DAYS).map(dayRows) : html`<p class="desk-none">最近 7 天没有录音</p>`}
    ${days.length ? more('查看完整时间线', 'timeline') : nothing}
  </section>`;
}

/**
 * A date with a time but no zone is parsed as local time. The bare date would be taken as UTC and
 * could give the previous weekday west of it. The heading shows the service's count, which may
 * exceed the three rows listed.
 */
function dayRows({ day, count = 0, records }: Day): TemplateResult {
  return html`<h3>${day} · ${fmtWeekday(new Date(`${day}T00:00`))} · ${count} 条</h3>
    <div class="desk-rows">${listOf(records).slice(0, MOST_A_DAY).map(({ id, title, created_at, decisions_count = 0, todos_count = 0 }) => {
      const made = parseTime(created_at);
      return html`<button type="button" class="desk-row" data-rec-id=${id} @click=${() => void openRecord(id)}>
        <span class="od-ric">${icon('document')}</span>
        <span class="body">
          <span class="t">${title || '未命名'}</span>
          <span class="d">${made ? fmtTime(made) : ''} · 决策 ${decisions_count} · 待办 ${todos_count}</span>
        </span>
      </button>`;
    })}</div>`;
}
