/*
 * Draws the assistant's events as a week strip followed by one section per day. Events are first
 * grouped by `byDay`, which fills in missing dates from their text; the strip and the sections
 * both use that result. Days travel as ISO strings, which serve as keys and sort by date, and
 * become local `Date` objects only for display.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { fmtMonthDay, fmtWeekday } from '../../core';
import { isoDay } from '../../core/todos';
import '../../core/ui/desk.css';
import { week, type CalendarEvent } from '../workspace/calendar';
import { kxWhenLite } from './spoken-date';

/** Events by day, the earliest first, those without a day last. */
export function byDay(events: CalendarEvent[], now = new Date()): [day: string, events: CalendarEvent[]][] {
  const days = new Map<string, CalendarEvent[]>();
  for (const event of events) {
    // The text is read only if the event has no date of its own.
    const read = event.date ? {} : kxWhenLite(event.when, now);
    const date = event.date || read.date || '';
    // ISO days compare correctly as strings. Today isn't overdue yet: on 2 June, "2025-06-01" is,
    // "2025-06-02" isn't.
    const dated = date ? { ...event, date, time: event.time || read.time, overdue: event.overdue || date < isoDay(now) } : event;
    days.set(date, [...(days.get(date) ?? []), dated]);
  }
  // Map keys are unique, so at most one side is the empty day, and it goes last.
  return [...days].sort(([one], [other]) => (one && other ? one.localeCompare(other) : one ? -1 : 1));
}

export function agenda(events: CalendarEvent[]): TemplateResult {
  const days = byDay(events);
  const first = days[0]?.[0];
  // The first listed day gets the class `today`, whatever the current date is.
  const busy = (day: Date) => (days.some(([date]) => date === isoDay(day)) ? `busy ${isoDay(day) === first ? 'today' : ''}` : '');
  return html`${week(first ? dateOf(first) : new Date(), busy)}
    ${days.map(([day, its]) => html`<section>
      <h3 class="day">${day ? headOf(day) : '待定'}</h3>
      <ul class="desk-rows">${its.map(eventRow)}</ul>
    </section>`)}`;
}

/** An invalid day, such as 31 February, rolls over into the next month. */
function dateOf(day: string): Date {
  const [year, month, date] = (/\d{4}-\d{2}-\d{2}/.exec(day)?.[0] ?? isoDay(new Date())).split('-').map(Number);
  // Built from its parts, the date is local midnight. Parsing the string would give midnight UTC,
  // the day before in the Americas.
  return new Date(year!, month! - 1, date);
}

function headOf(day: string): string {
  const date = dateOf(day);
  return `${fmtMonthDay(date)} · ${fmtWeekday(date)}`;
}

function eventRow({ title, when, date, time, with_who = [], due, overdue }: CalendarEvent): TemplateResult {
  // Overdue outranks due, and an event without a date gets no tag.
  const tag = date ? (overdue ? '逾期' : due ? '截止' : '') : '';
  return html`<li class="desk-row event ${tag ? 'due' : ''}">
    <span class="time">${(date && time) || when || '待定'}</span>
    <div class="body">
      <p class="t">${tag ? html`<span class="chip danger">${tag}</span> ` : nothing}${title || '(无标题)'}</p>
      ${with_who.length ? html`<p class="d">${[with_who].flat().slice(0, 4).join('、')}</p>` : nothing}
    </div>
  </li>`;
}
