/*
 * Words how long ago a moment was, and gives the month and day once a week has passed.
 */
import { fmtMonthDay, parseTime } from './format';

/** 刚刚, 5 分钟前, 3 小时前, 2 天前, 3月7日 */
export function fmtAge(time: string | number | undefined | null): string {
  const date = parseTime(time);
  if (!date) return '';
  const seconds = (Date.now() - date.getTime()) / 1000;
  // Moments still to come give negative seconds and end here too.
  if (seconds < 60) return '刚刚';
  if (seconds < 3600) return `${Math.floor(seconds / 60)} 分钟前`;
  if (seconds < 86_400) return `${Math.floor(seconds / 3600)} 小时前`;
  if (seconds < 7 * 86_400) return `${Math.floor(seconds / 86_400)} 天前`;
  return fmtMonthDay(date);
}
