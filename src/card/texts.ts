import { fmtPosition, fmtTime } from '../core';

/** The reason why a file of another user isn't fetched automatically. */
export const OTHERS = '还没归到你的账号 · 不自动同步';

/** 12 MB, 0.5 MB */
export function mb(bytes: number): string {
  const size = bytes / 1_048_576;
  return `${size >= 10 ? Math.round(size) : Math.round(size * 10) / 10} MB`;
}

/** 03:07, 125:00 */
export const mmss = (ms: number) => fmtPosition(Math.round(ms / 1000));

/** 今天 09:05, 昨天 23:59, 8月26 14:20 */
export function whenText(ms = 0): string {
  if (ms <= 0) return '';
  const date = new Date(ms);
  const midnight = new Date().setHours(0, 0, 0, 0);
  const yesterday = new Date(midnight).setDate(new Date(midnight).getDate() - 1);
  const day = ms >= midnight ? '今天' : ms >= yesterday ? '昨天' : `${date.getMonth() + 1}月${date.getDate()}`;
  return `${day} ${fmtTime(date)}`;
}

export function signalText(rssi: number | undefined): string {
  if (!rssi || rssi < -80) return '信号弱';
  return rssi >= -60 ? '信号强' : '信号一般';
}
