/*
 * Shows the assistant's calendar: a strip with the current week above rows of events. `listScreen`
 * does the reading and passes the answer to `content`, which draws the events in blocks through
 * `eventRow`. `loadCalendar` reads the same list again without a visit.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { define } from '../../core';
import { API, listOf } from '../../net';
import { rowBlocks } from '../row-blocks';
import { listed, listScreen, readAnew } from './list-screen';

export interface CalendarEvent {
  title?: string;
  /** As it was said: "周四下午 3:30". */
  when?: string;
  /** YYYY-MM-DD; older events have only `when`. */
  date?: string;
  /** HH:MM */
  time?: string;
  /** The event is a deadline. */
  due?: boolean;
  overdue?: boolean;
  /**
   * One name or several; `eventRow` flattens both into one list.
   */
  with_who?: string[] | string;
  duration_min?: number;
  note?: string;
}

export const enter = listScreen<{ events?: CalendarEvent[] }>({
  id: 'kx-calendar-list',
  loading: '正在加载日历',
  address: () => API.wsCalendar,
  empty: { icon: 'clock', title: '日历是空的', lines: ['AI 助手自动加的日程会落到这里。', '跑一次 AI 助手后回来看。'] },
  // `listed` gives undefined when there are no events, so the empty state then stands alone,
  // without the week strip.
  content: (data) => listed(listOf(data.events), (events) =>
    html`${week()}<div class="desk-rows">${rowBlocks(events, (block) => block.map(eventRow))}</div>`),
});

define({ loadCalendar: () => readAnew('calendar', enter) });

/** The week of a day, Monday first. `classOf` gives the class of each day. */
export function week(
  today = new Date(),
  classOf = (day: Date): string => (day.getDate() === today.getDate() ? 'today' : ''),
): TemplateResult {
  // Days since Monday are (getDay() + 6) % 7: 0 for Monday, 6 for Sunday. On Wednesday 1 May this
  // gives 1 - 2 = -1, which the Date constructor turns into 29 April, so weeks across a month's
  // end come out right.
  const monday = today.getDate() - ((today.getDay() + 6) % 7);
  return html`<div class="week" aria-hidden="true">
    ${Array.from('一二三四五六日', (name, index) => {
      const day = new Date(today.getFullYear(), today.getMonth(), monday + index);
      return html`<span class=${classOf(day)}>${name}<b>${String(day.getDate()).padStart(2, '0')}</b></span>`;
    })}
  </div>`;
}

/** 03:05 for "周四下午3：05"; without a time, the beginning of the text. */
function timeIn(when = ''): string {
  const [, hour, minute] = /(\d{1,2})[:：](\d{2})/.exec(when) ?? [];
  // Without a match `hour` is undefined: "明天下午三点" gives "明天下午", and an empty text gives "待定".
  return hour ? `${hour.padStart(2, '0')}:${minute}` : when.slice(0, 4) || '待定';
}

export function eventRow({ title, when, with_who = [], duration_min, note }: CalendarEvent): TemplateResult {
  // Judged by the words in the text, in either language and any case; absent fields join as empty
  // strings.
  const isDue = /截止|逾期|deadline|due/i.test([when, note, title].join(' '));
  // A missing, zero or unreadable duration counts as 30 minutes. Empty parts drop out together
  // with their separator.
  const facts = [when, [with_who].flat().filter(Boolean).join(' / '), `${Number(duration_min) || 30} 分钟`].filter(Boolean).join(' · ');
  return html`<li class="desk-row event ${isDue ? 'due' : ''}">
    <span class="time">${timeIn(when)}</span>
    <div class="body">
      <p class="t">${isDue ? html`<span class="chip danger">截止</span> ` : nothing}${title || '未命名'}</p>
      <p class="d">${facts}</p>
      ${note ? html`<p class="more">${note}</p>` : nothing}
    </div>
  </li>`;
}
