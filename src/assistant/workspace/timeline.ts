/*
 * Shows the recordings day by day, each day as a section with a heading and its rows. `dayGroup`
 * draws a day and `row` a recording, which opens at a tap. The sections go through `inPieces`, as
 * there may be many.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { define, fmtTime, fmtWeekday, icon, openRecord, parseTime } from '../../core';
import { inPieces } from '../../core/lists/in-pieces';
import { API, listOf } from '../../net';
import { listed, listScreen, readAnew } from './list-screen';

interface TimelineRecord {
  id: string;
  title?: string;
  created_at?: string | number;
  decisions_count?: number;
  todos_count?: number;
  people?: string[] | string;
  summary?: string;
}

interface TimelineDay {
  /** YYYY-MM-DD */
  day?: string;
  count?: number;
  records?: TimelineRecord[];
}

/**
 * Counts days, not recordings.
 */
const FIRST_DAYS = 12;

export const enter = listScreen<{ days?: TimelineDay[] }>({
  id: 'kx-timeline-list',
  loading: '正在加载时间轴',
  address: () => API.wsTimeline,
  empty: { icon: 'list', title: '时间轴还是空的', lines: ['录一条会议，立刻就会出现在这。'] },
  content: ({ days }) => listed(listOf(days), (all) => html`${inPieces(all.map(dayGroup), FIRST_DAYS)}`),
});

define({ loadTimeline: () => readAnew('timeline', enter) });

function dayGroup({ day, count, records: given }: TimelineDay): TemplateResult {
  const records = listOf(given);
  // Midnight is added so that the day is read in local time. Without a usable date the heading
  // leaves out the weekday.
  const date = parseTime(day && `${day}T00:00`);
  // The service's count wins over the number of records given, so the heading may differ from the
  // rows below; `--rows` follows the rows drawn.
  return html`<section>
    <h3 class="day">${[day || '日期未知', date && fmtWeekday(date), `${count ?? records.length} 条`].filter(Boolean).join(' · ')}</h3>
    <ul class="desk-rows row-block" style="--rows: ${records.length}">${records.map(row)}</ul>
  </section>`;
}

function row({ id, title, created_at, decisions_count = 0, todos_count = 0, people = [], summary }: TimelineRecord): TemplateResult {
  const date = parseTime(created_at);
  // An empty list or string gives 0, which the filter below removes. Otherwise up to three names
  // are shown, and a single string counts as one name.
  const who = people.length && `参会 ${[people].flat().slice(0, 3).join('/')}`;
  // Counts of 0 stay visible, as "决策 0" is a text and passes the filter.
  const facts = [date && fmtTime(date), `决策 ${decisions_count}`, `待办 ${todos_count}`, who];
  return html`<li>
    <button type="button" class="desk-row" @click=${() => void openRecord(id)}>
      <span class="body">
        <span class="t">${title || '未命名'}</span><span class="d">${facts.filter(Boolean).join(' · ')}</span>
        ${summary ? html`<span class="more">${summary.slice(0, 140)}</span>` : nothing}
      </span>
      ${icon('forward')}
    </button>
  </li>`;
}
