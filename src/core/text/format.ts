// All formats of durations and dates.

const two = (value: number) => String(value).padStart(2, '0');

function parts(seconds: number | undefined, toWhole: (value: number) => number): [number, number, number] {
  const whole = Math.max(0, toWhole(Number(seconds) || 0));
  return [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60];
}

/** 01:00, 1:02:05 */
export function fmtDur(seconds: number | undefined): string {
  const [h, m, s] = parts(seconds, Math.round);
  return h > 0 ? `${h}:${two(m)}:${two(s)}` : `${two(m)}:${two(s)}`;
}

/** 00:01:05, for a running clock: a second counts once it has passed. */
export function fmtClock(seconds: number): string {
  return parts(seconds, Math.floor).map(two).join(':');
}

const DAY_MS = 86_400_000;

/** In days of the calendar: one of them may have 23 or 25 hours. */
const daysSince = (date: Date) => Math.round((new Date().setHours(0, 0, 0, 0) - new Date(date).setHours(0, 0, 0, 0)) / DAY_MS);

/** 今天, 昨天, 周三, 3月7 */
export function fmtDayLabel(time: string | number | undefined | null): string {
  const date = parseTime(time);
  if (!date) return '';
  const days = daysSince(date);
  if (days <= 0) return '今天';
  if (days === 1) return '昨天';
  if (days < 7) return fmtWeekday(date);
  return fmtMonthDay(date).slice(0, -1);
}

/** 3月7日 */
export const fmtMonthDay = (date: Date) => `${date.getMonth() + 1}月${date.getDate()}日`;

/** 周三 */
export const fmtWeekday = (date: Date) => `周${'日一二三四五六'[date.getDay()]}`;

/** 今天, 昨天, 3月7日; also for days to come. */
export function fmtDate(time: string | number | undefined | null): string {
  const date = parseTime(time);
  if (!date) return '';
  return ['今天', '昨天'][daysSince(date)] ?? fmtMonthDay(date);
}

/** 今天, 昨天, 3月7日, 2025年3月7日: days of earlier years, and those over half a year ahead, are given with the year. */
export function fmtDay(time: string | number | undefined | null): string {
  const day = fmtDate(time);
  const date = parseTime(time)!;
  const needsYear = day.includes('月') && (date.getFullYear() < new Date().getFullYear() || daysSince(date) < -183);
  return needsYear ? `${date.getFullYear()}年${day}` : day;
}

/** 09:05 */
export function fmtTime(date: Date): string {
  return `${two(date.getHours())}:${two(date.getMinutes())}`;
}

/** 今天 09:05 */
export function fmtWhen(time: string | number | undefined | null): string {
  const date = parseTime(time);
  return date ? `${fmtDayLabel(time)} ${fmtTime(date)}` : '';
}

/** Services send ISO texts, or milliseconds or seconds since 1970, which some databases return as text. */
export function parseTime(time: string | number | undefined | null): Date | null {
  if (!time) return null;
  const count = Number(time);
  const date = new Date(Number.isNaN(count) ? time : count < 1e11 ? count * 1000 : count);
  return Number.isNaN(date.getTime()) ? null : date;
}

/** 5:07, 1:02:03: a length beside a title, where a running 05:07 would look like a clock. */
export function fmtLength(seconds: number | undefined): string {
  return fmtDur(seconds).replace(/^0(?=\d)/, '');
}

/** 05:07, 125:03: a place in a recording; minutes go on counting after the hour. */
export function fmtPosition(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds) || 0);
  return `${two(Math.floor(whole / 60))}:${two(whole % 60)}`;
}

/** The first code units, without half a surrogate pair at the end. */
export const beginningOf = (text: string, units: number) => text.slice(0, units).replace(/[\ud800-\udbff]$/, '');

/** The whole text, or its beginning and "…". */
export const clipped = (text: string, units: number) => (text.length > units ? `${beginningOf(text, units)}…` : text);
