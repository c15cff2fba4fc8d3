/*
 * Finds a day and a time in free text independently of each other, so either may be missing from
 * the result. For the day, the first pattern that matches wins: a full date, month and day, a word
 * such as 明天, then a weekday.
 */
import { isoDay } from '../../core/todos';

// Parses the day and the time of an appointment from its text: "下周三 15:00", "明早", "6月9号".

interface DateAndTime {
  /** YYYY-MM-DD */
  date?: string;
  /** HH:MM */
  time?: string;
}

export function kxWhenLite(when: unknown, now = new Date()): DateAndTime {
  const text = String(when || '');
  const date = dateIn(text, now);
  const time = timeIn(text);
  return { ...(date && { date }), ...(time && { time }) };
}

const two = (digits: string) => digits.padStart(2, '0');

function dateIn(text: string, now: Date): string | undefined {
  const inDays = (days: number) => isoDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() + days));

  const [, year, month, day] = /(\d{4})[-/.](\d{1,2})[-/.](\d{1,2})/.exec(text) ?? [];
  if (year) return `${year}-${two(month!)}-${two(day!)}`;

  const [, ownMonth, ownDay] = /(\d{1,2})月(\d{1,2})/.exec(text) ?? [];
  if (ownMonth) {
    // Date rolls over days that a month lacks: 2月30日 becomes 2 March.
    const date = new Date(now.getFullYear(), Number(ownMonth) - 1, Number(ownDay));
    // A past day is meant for next year.
    if (isoDay(date) < inDays(0)) date.setFullYear(now.getFullYear() + 1);
    return isoDay(date);
  }

  if (/今[天晚日]/.test(text)) return inDays(0);
  if (/明[天早晚]/.test(text)) return inDays(1);
  if (text.includes('后天')) return inDays(2);

  const [, next = '', name] = /(下*)(?:周|星期|礼拜)([一二三四五六日天])/.exec(text) ?? [];
  if (!name) return undefined;
  const weekday = '一二三四五六日'.indexOf(name.replace('天', '日'));
  const today = (now.getDay() + 6) % 7;
  // Each 下 adds a week, counted from this week's Monday; without one, the next such day is meant,
  // today included. On a Thursday (3), 下周三 gives 7 - 3 + 2 = 6 days, and 周三 gives (2 - 3 + 7) % 7
  // = 6.
  return inDays(next ? next.length * 7 - today + weekday : (weekday - today + 7) % 7);
}

function timeIn(text: string): string | undefined {
  const [, hour, minute] = /(\d{1,2})[:：](\d{2})/.exec(text) ?? [];
  return hour && Number(hour) < 24 && Number(minute) < 60 ? `${two(hour)}:${minute}` : undefined;
}
