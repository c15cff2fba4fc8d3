/*
 * Builds the lower sections of the dashboard and the banner above its inbox. Events and documents
 * are read here and handed to a callback, which leaves keeping them to the caller; runs come from
 * the shared briefing instead. All three go through one generic section, which tells loading,
 * failed, empty and filled lists apart.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, navigateTo, type IconName } from '../../core';
import { riskOf } from '../../core/legacy/risk';
import { todos } from '../../core/todos';
import '../../core/ui/desk.css';
import { API, listOf, read } from '../../net';
import { briefing } from '../briefing';
import { isAwaiting } from '../runs/agent-run';
import { eventRow, type CalendarEvent } from '../workspace/calendar';
import { documentRow, documentsOf, type DocumentEntry } from '../workspace/documents';
import { runRow } from '../workspace/runs';

// The first entries of events, documents and runs, with links to the whole lists.

export interface Lists {
  /**
   * Missing means not answered yet, 'failed' means that reading failed, and an array, even an
   * empty one, is an answer.
   */
  events?: CalendarEvent[] | 'failed';
  documents?: DocumentEntry[] | 'failed';
}

/** Calls `show` for each list on its own: a failure of one doesn't delay the others. */
export function readLists(show: (lists: Lists) => void): void {
  // Neither read is awaited. The failure handler is the second argument of then, not a later
  // catch, so an error thrown by `show` itself isn't taken for a failed read.
  read<{ events?: CalendarEvent[] }>(API.wsCalendar)
    .then(({ events }) => show({ events: listOf(events) }), () => show({ events: 'failed' }));
  read<{ artifacts?: DocumentEntry[] }>(API.wsArtifacts('all'))
    .then(({ artifacts }) => show({ documents: documentsOf(artifacts) }), () => show({ documents: 'failed' }));
}

interface Section<Entry> {
  icon: IconName;
  title: string;
  /**
   * Has the same three states as the fields of Lists, so these can be passed on unchanged.
   */
  entries?: Entry[] | 'failed';
  row: (entry: Entry) => TemplateResult;
  unit: string;
  none: string;
  view: string;
  /**
   * The number of rows shown; 5 if left out.
   */
  most?: number;
}

function section<Entry>({ icon: sign, title, entries, row, unit, none, view, most = 5 }: Section<Entry>): TemplateResult {
  // Loading and failed both become an empty array here, so the code below can count and slice
  // without further checks.
  const all = Array.isArray(entries) ? entries : [];
  // The order matters: 'failed' is a non-empty string and would pass the second test as if a list
  // had arrived. The text for an empty list is thus reached by arrays alone.
  const note = entries === 'failed' ? '加载失败' : entries ? none : '加载中…';
  // The count in the heading is left out until there is an array, so loading doesn't look like 0
  // entries. With 7 events and the limit of 5, the heading says 7, five rows follow and the button
  // leads to the whole view.
  return html`<section id=${`kx-agx-${view}`}>
    <div class="desk-head"><h2>${icon(sign)}${title}</h2><span>${Array.isArray(entries) ? `${all.length} ${unit}` : ''}</span></div>
    ${all.length ? html`<ul class="desk-rows">${all.slice(0, most).map(row)}</ul>` : html`<p class="desk-rows desk-none">${note}</p>`}
    ${all.length > most
      ? html`<button type="button" class="button quiet wide" @click=${() => navigateTo(view)}>查看全部 ${all.length} ${unit} ›</button>`
      : nothing}
  </section>`;
}

export function glance({ events, documents }: Lists): TemplateResult {
  // The runs are missing as long as the briefing has no data, which the section shows as loading.
  // The arrow around documentRow keeps map from passing the index as a second argument.
  return html`
    ${section({ icon: 'clock', title: '日程 · 自动加入', entries: events, row: eventRow, unit: '项', none: '还没有自动加入的日程', view: 'calendar' })}
    ${section({
      icon: 'document', title: '文件库 · Agent 产出', entries: documents, row: (entry) => documentRow(entry),
      unit: '份', none: 'agent 还没产出任何文件', view: 'artifacts',
    })}
    ${section({
      icon: 'spark', title: 'Agent 运行历史', entries: briefing.now?.runs, row: runRow,
      unit: '条', none: '还没跑过 agent', view: 'runs', most: 6,
    })}`;
}

/** Leads to the drafts when there are todos of risk L2 or drafts that wait. */
export function importantBanner(): TemplateResult | typeof nothing {
  const important = (todos.list ?? []).filter((todo) => riskOf(todo) === 'L2').length;
  const waiting = (briefing.now?.runs ?? []).filter(isAwaiting).length;
  if (important + waiting === 0) return nothing;
  // A count of 0 yields 0 instead of a text and is filtered out: 2 and 0 give just "2 个待办", while
  // 2 and 1 are joined by a plus sign.
  const parts = [important && `${important} 个待办`, waiting && `${waiting} 个 agent run`].filter(Boolean).join(' + ');
  return html`<button type="button" id="kx-agx-l2-banner" class="card" @click=${() => navigateTo('confirm')}>
    ${icon('warning')}<span><b>L2 高风险待确认 · ${important + waiting} 项</b><small>${parts} 需双确认</small></span>${icon('forward')}
  </button>`;
}
