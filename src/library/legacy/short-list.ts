/*
 * Draws the short list on the home screen: weekly figures, filter buttons, recordings still being
 * processed, then finished ones or groups. `content` picks the part below the filters, and the
 * handlers change `filter`, `projects` or `busy` and then call `draw`. The chosen filter outlives
 * a visit, whereas projects and running retries belong to one visit. Project groups are read from
 * the service when first needed and matched with the recordings already loaded.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { App, countOf, fmtDur, fmtWhen, icon, openRecord, timeOf, toast, type Recording, type Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { riskOf } from '../../core/legacy/risk';
import { API, read } from '../../net';
import { pending, type PendingRow } from '../../pipeline';
import { conditionOf, sourceOf } from '../record-facts';
import { reprocessRecord } from '../record-row-actions';
import { todosIn } from './all-todos';
import { openLibrary } from './overlay';
import { weekStart } from './week';
import './short-list.css';

// The newest recordings, or groups by project or person. The library shows all of them.

interface Project {
  name?: string;
  title?: string;
  record_ids?: string[];
}

const FILTERS = { all: '全部', week: '近 7 天', project: '项目', person: '人物' };
const GROUPS = 12;
/**
 * Limits the rows alone; the heading of a group still states its full number of recordings.
 */
const ROWS_A_GROUP = 6;

const imported = html`<span class="chip">导入</span>`;

/** The chosen filter, kept until the page is closed. */
let filter: keyof typeof FILTERS = 'all';

export function enter(visit: Visit): void {
  // Undefined until an answer has arrived, which `content` shows as loading. An empty array means
  // that there are no groups to show.
  let projects: Project[] | undefined;
  const busy = new Set<string>();

  // Draws before reading, so the pressed filter and the loading hint appear at once.
  const choose = (chosen: typeof filter) => {
    filter = chosen;
    draw();
    readProjects();
  };

  const readProjects = () => {
    if (filter !== 'project' || projects) return;
    // A failure is stored as an empty list. The hint for no projects then appears, and the service
    // isn't asked again until the next visit.
    void read<{ projects?: Project[] }>(API.wsProjects).catch(() => ({ projects: [] })).then((found) => {
      projects = found.projects ?? [];
      draw();
    });
  };

  // The id is marked as busy and drawn first, which disables its button during the request. It is
  // released after success and failure alike.
  const retry = async (id: string) => {
    busy.add(id);
    draw();
    try {
      await reprocessRecord(id);
      // The recording has already been accepted for processing here, so a list that fails to
      // reload must not lead to the message below.
      await App.loadList().catch(() => undefined);
    } catch {
      toast('这次没能重新整理，原音仍在，请稍后再试');
    }
    busy.delete(id);
    draw();
  };

  const retryButton = (id: string) =>
    html`<button
      type="button"
      class="button"
      data-kx-rec-retry=${id}
      ?disabled=${busy.has(id)}
      @click=${() => retry(id)}
    >
      ${busy.has(id) ? '重试中' : '重试'}
    </button>`;
  const recordRow = (record: Recording) => row(record, retryButton(record.id));
  const group = (name: string, records: Recording[]) =>
    html`<h3 class="kx-rec-group-h">${name} · ${records.length} 段</h3>${records.slice(0, ROWS_A_GROUP).map(recordRow)}`;
  const hint = (text: string) => html`<p class="kx-rec-more">${text}</p>`;

  const content = (awaited: PendingRow[]) => {
    // Groups are built from the loaded recordings without regard to `awaited`, so one that is
    // still being processed can appear both as a pending row and in its group.
    if (filter === 'person') {
      const groups = byPerson(App.records);
      return groups.length ? groups.map(([name, records]) => group(name, records)) : hint('还没有可归类的人物');
    }
    if (filter === 'project') {
      if (!projects) return hint('加载项目分组…');
      // Ids of recordings that aren't loaded are dropped, so a group's number covers the loaded
      // ones. Projects left empty are removed before the limit, so that they don't use up any of
      // the 12 places.
      const groups = projects
        .map(
          ({ name, title, record_ids = [] }) =>
            [name || title || '未命名项目', record_ids.flatMap((id) => App.records.find((record) => record.id === id) ?? [])] as const,
        )
        .filter(([, records]) => records.length > 0)
        .slice(0, GROUPS);
      return groups.length ? groups.map(([name, records]) => group(name, records)) : hint('还没有录音被归入项目（AI 关联后自动出现）');
    }
    // -Infinity switches the date limit off for the filter 'all'.
    const since = filter === 'week' ? weekStart() : -Infinity;
    // Recordings that already have a pending row above are left out here, otherwise they would be
    // listed twice.
    const records = App.records.filter((record) => timeOf(record) >= since && !awaited.some(({ recId }) => recId === record.id));
    // Pending rows are content enough: the hint appears only if there are none of those either.
    if (records.length === 0) return awaited.length ? nothing : hint(filter === 'week' ? '近 7 天还没有录音' : '还没有录音');
    // The number of rows follows the window's height at the time of drawing: 800 px gives 6. With
    // 9 recordings, 6 are shown and the button names all 9.
    const fit = innerHeight >= 850 ? 7 : innerHeight >= 760 ? 6 : 5;
    return html`${records.slice(0, fit).map(recordRow)}
      ${records.length > fit ? html`<button
        type="button"
        class="kx-rec-more"
        data-rec-all
        @click=${openLibrary}
      >
        查看全部 ${records.length} 段
      </button>` : nothing}`;
  };

  // Redrawn on a new day too, because the last seven days begin later then.
  const draw = keepDrawn(visit, () => {
    const awaited = pending.rows();
    // Counts all loaded recordings of the week whatever filter is chosen, including those that are
    // still pending.
    const week = App.records.filter((record) => timeOf(record) >= weekStart());
    return html`<header><h2>录音库 <small>${App._recTotal ?? App.records.length}</small></h2>
        <button type="button" class="button quiet" data-rec-all-h @click=${openLibrary}>查看全部</button></header>
      <dl class="kx-week-stats">
        <div><dt>近 7 天记录</dt><dd>${week.length} 段</dd></div>
        <div><dt>近 7 天时长</dt><dd>${lengthInWords(week.reduce((sum, { duration_sec = 0 }) => sum + duration_sec, 0))}</dd></div>
      </dl>
      <div class="kx-rec-filters">
        ${Object.entries(FILTERS).map(([name, label]) => html`<button
          type="button"
          class="chip ${name === filter ? 'accent' : ''}"
          data-rec-flt=${name}
          aria-pressed=${name === filter}
          @click=${() => choose(name as typeof filter)}
        >
          ${label}
        </button>`)}
      </div>
      ${awaited.map((one) => pendingRow(one, retryButton(one.recId)))} ${content(awaited)}`;
  }, 'records-changed', 'pending-changed', 'new-day');
  // Needed on entry as well: the filter may still be 'project' from an earlier visit, while
  // `projects` starts out undefined.
  readProjects();
}

/** 59 分钟, 1 小时 1 分 */
export function lengthInWords(seconds: number): string {
  // Rounded down, so 3599 seconds are 59 minutes. For 3660 seconds there are 61 minutes: 1 hour
  // and a remainder of 1.
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes} 分钟`;
  return `${Math.floor(minutes / 60)} 小时${minutes % 60 ? ` ${minutes % 60} 分` : ''}`;
}

/** Groups by the first person of each recording, the largest group first. */
export function byPerson(records: Recording[]): [string, Recording[]][] {
  const groups = new Map<string, Recording[]>();
  for (const record of records) {
    // Further people are ignored, so a recording belongs to one group at most; without people it
    // belongs to none.
    const person = record.people?.[0];
    if (person) groups.set(person, [...(groups.get(person) ?? []), record]);
  }
  // A Map keeps the order of insertion and `sort` is stable, so groups of equal size stay in the
  // order in which their people first appeared.
  return [...groups].sort(([, one], [, other]) => other.length - one.length).slice(0, GROUPS);
}

const riskIn = (record: Recording) => todosIn(record).map(riskOf).sort().at(-1) ?? nothing;

function row(record: Recording, retry: TemplateResult): TemplateResult {
  const condition = conditionOf(record);
  const counts = [['决策', record.metadata?.decisions ?? record.decisions], ['待办', todosIn(record)]] as const;
  const made = counts.flatMap(([name, list]) => (countOf(list) ? `${name} ${countOf(list)}` : []));
  const people = countOf(record.people);
  // The number of people is a substitute: with 2 decisions and 3 people, only the decisions are
  // named. A missing or zero duration is filtered out when the facts are joined.
  const facts = [
    fmtWhen(record.created_at),
    record.duration_sec && fmtDur(record.duration_sec),
    ...(made.length || !people ? made : [`${people} 人`]),
  ];
  return html`<div class="phone-rec-item" data-rec-id=${record.id} data-risk=${riskIn(record)}>
    <button type="button" class="open" @click=${() => openRecord(record.id)}>
      <span class="title">${record.metadata?.pinned ? icon('pin') : nothing}<span
        class="kx-rec-title-text">${record.title || '未命名'}</span>${sourceOf(record) === 'import' ? imported : nothing}</span>
      <small class="meta">${facts.filter(Boolean).join(' · ')}</small>
    </button>
    ${condition === 'failed' ? retry : nothing}
    ${condition === 'silent'
      ? html`<span class="chip">未识别到人声</span>`
      : condition === 'processing' ? html`<span class="chip warn">处理中</span>` : nothing}
  </div>`;
}

/**
 * A local entry can't be opened, so its button is disabled. After a failure, the retry button
 * takes the place of both the progress bar and the chip.
 */
function pendingRow(
  { recId, kind, title, sub, pct, failed, local, draftReady, draftCount }: PendingRow,
  retry: TemplateResult,
): TemplateResult {
  return html`<div class="phone-rec-item is-pending" data-kx-pending=${recId}>
    <button type="button" class="open" ?disabled=${local} @click=${() => pending.open(recId)}>
      <span class="title"><span class="kx-rec-title-text">${title}</span>${kind === 'import' ? imported : nothing}</span>
      <small class="meta">${sub}${draftReady && draftCount ? ` · 已可读 ${draftCount} 条` : ''}</small>
      ${failed ? nothing : html`<i class="kx-pending-bar" style="width: ${pct}%"></i>`}
    </button>
    ${failed ? retry : html`<span class="chip warn">处理中</span>`}
  </div>`;
}
