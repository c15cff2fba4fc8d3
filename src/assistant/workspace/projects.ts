/*
 * Shows the projects as cards, with a warning above them when milestones clash. `listScreen` reads
 * the data and `projectCards` decides what appears: nothing without projects, otherwise the
 * warning and a `card` for each. Most fields may be absent, and a card leaves out or replaces what
 * it lacks.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { define, fmtWhen, iconInText } from '../../core';
import { API, listOf } from '../../net';
import { listScreen, readAnew } from './list-screen';

/**
 * Counts may come under either of two names, such as `decisions` and `decision_count`; `card`
 * prefers the short one.
 */
interface Project {
  todos?: number;
  decisions?: number;
  commitments?: number;
  members?: number;
  name?: string;
  owner?: string;
  goal?: string;
  progress?: number;
  initial_todos?: unknown[];
  decision_count?: number;
  commitment_count?: number;
  member_count?: number;
  next_milestone?: string;
  confirmed_at?: string | number;
}

export interface Projects {
  projects?: Project[];
  conflicts?: { text?: string }[];
  milestone_conflict?: string;
}

export const enter = listScreen<Projects>({
  id: 'kx-projects-list',
  loading: '正在加载项目',
  address: () => API.wsProjects,
  empty: { icon: 'flag', title: '还没有项目', lines: ['AI 助手建项目需你确认后才会落到这里。', '试试在「AI 助手」里跑一次。'] },
  content: projectCards,
});

define({ loadProjects: () => readAnew('projects', enter) });

export function projectCards({ projects, conflicts, milestone_conflict }: Projects): TemplateResult | undefined {
  const all = listOf(projects);
  // Undefined makes `listScreen` show the empty state, even if the answer names a conflict.
  if (!all.length) return undefined;
  // The service's own sentence comes first, then the text of the first conflict, then a general
  // sentence if that conflict has no text. Further conflicts aren't shown.
  const clash = milestone_conflict || (conflicts?.length ? conflicts[0]?.text || '两个项目里程碑排在同一天' : '');
  return html`${clash ? html`<p class="clash"><span>${clash}</span><b>去协调${iconInText('forward')}</b></p>` : nothing}${all.map(card)}`;
}

function card({ name, owner, goal, progress, next_milestone, confirmed_at, ...counted }: Project): TemplateResult {
  const { initial_todos, decision_count, commitment_count, member_count } = counted;
  // A coming milestone outranks the confirmation time; with neither, the project reads as awaiting
  // approval.
  const next = next_milestone ? `下个里程碑 · ${next_milestone}` : confirmed_at ? `确认于 ${fmtWhen(confirmed_at)}` : '待批准';
  // Kept within 0 to 100, so 130 becomes 100. Undefined stays undefined and hides both chip and
  // bar, whereas 0 shows them.
  const percent = progress === undefined ? undefined : Math.min(100, Math.max(0, progress));
  const counts = [
    ['待办', counted.todos ?? (initial_todos?.length || undefined), ''],
    ['决策', counted.decisions ?? decision_count, ''],
    ['承诺', counted.commitments ?? commitment_count, ''],
    ['参与', counted.members ?? member_count, ' 人'],
  ] as const;
  return html`<article class="card">
    <h3>${name || '未命名'}${percent === undefined
      ? nothing
      : html`<span class="chip ${percent < 50 ? 'warn' : 'accent'}">${percent}%</span>`}</h3>
    <p class="facts">${next} · 负责人 ${owner || '-'}</p>
    ${percent === undefined
      ? nothing
      : html`<div class="progress"><span>整体进度</span><progress max="100" value=${percent}></progress><span>${percent}%</span></div>`}
    <p class="counts">${counts.map(([word, count, unit]) =>
      (count === undefined ? nothing : html`<span class="chip">${word} <b>${count}</b>${unit}</span>`))}</p>
    ${goal ? html`<p>${goal}</p>` : nothing}
  </article>`;
}
