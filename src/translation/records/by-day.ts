/*
 * Sorts sessions into four labelled spans of local calendar days, and keeps their order within
 * each span.
 */
import { parseTime } from '../../core';
import type { TranslateSession } from '../sessions/session';

/** Groups sessions in their order. Days without a session are left out. */
export function byDay(sessions: TranslateSession[], now = new Date()): [day: string, sessions: TranslateSession[]][] {
  const midnight = (daysAgo: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysAgo).getTime();
  // Newest first, as `find` takes the first start that a session reaches. -Infinity catches the
  // rest, also a session without a time, which counts as 0.
  const days = [['今天', midnight(0)], ['昨天', midnight(1)], ['本周', midnight(6)], ['更早', -Infinity]] as const;
  const dayOf = ({ created_at }: TranslateSession) => days.find(([, start]) => (parseTime(created_at)?.getTime() ?? 0) >= start)![0];
  return days
    .map(([day]): [string, TranslateSession[]] => [day, sessions.filter((session) => dayOf(session) === day)])
    .filter(([, found]) => found.length > 0);
}
