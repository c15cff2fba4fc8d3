import type { RecordState } from '../../core';
import type { PendingEntry, PendingRow } from '../types';

// How long a recording still takes and what its row says. Every list and the progress screen ask here, so that they
// never give two answers for the same recording.

type Timed = Pick<PendingEntry, 'durationSec' | 'etaSec' | 'startedAt' | 'state' | '_lastRemain'>;

/** Total seconds. The service's own figure wins: only it knows its queue. Ours errs on the long side. */
export function totalSeconds(durationSec: number, serverEstimate?: number): number {
  if (serverEstimate && Number.isFinite(serverEstimate) && serverEstimate > 0) return Math.round(serverEstimate);
  return Math.round(0.2 * (durationSec || 0) + 15);
}

/** In steps of ten; never more than was said before, even when the device's clock is moved back. */
function remainingSeconds(entry: Timed, now = Date.now()): number {
  const left = totalSeconds(entry.durationSec, entry.etaSec) - Math.floor((now - entry.startedAt) / 1000);
  if (left <= 0) return 0;
  return Math.min(left - (left % 10), entry._lastRemain ?? Infinity);
}

/** The remaining time as it is shown now. */
export function countDown(entry: Timed, now = Date.now()): number {
  return (entry._lastRemain = remainingSeconds(entry, now));
}

/** 约 2 分 10 秒 */
export function remainingText(seconds: number): string {
  if (seconds === 0) return '快好了…';
  const [minutes, rest] = [Math.floor(seconds / 60), seconds % 60];
  if (minutes === 0) return `约 ${rest} 秒`;
  return rest === 0 ? `约 ${minutes} 分钟` : `约 ${minutes} 分 ${rest} 秒`;
}

const STATE_TEXT: { [State in RecordState]: string } = {
  transcribing: '转写中',
  summarizing: '整理纪要中',
  done: '转写中',
  tr_failed: '这次没能转写成功',
};

/** 转写中 · 预计还需 2 分钟 */
export function subtitle(state: RecordState, seconds: number): string {
  if (state === 'tr_failed') return `${STATE_TEXT[state]} · 原音已保存`;
  if (seconds === 0) return `${STATE_TEXT[state]} · 快好了`;
  return `${STATE_TEXT[state]} · 预计还需 ${seconds < 60 ? `${seconds} 秒` : `${Math.ceil(seconds / 60)} 分钟`}`;
}

/** The transcript is the larger part of the work: the bar stands at 85 once it is there. */
export function percentage(entry: Timed, now = Date.now()): number {
  if (entry.state === 'done') return 100;
  if (entry.state === 'summarizing') return 85;
  const elapsed = (now - entry.startedAt) / 1000;
  const share = elapsed / (totalSeconds(entry.durationSec, entry.etaSec) || 1);
  return Math.min(80, Math.max(2, Math.round(share * 80)));
}

export function entryRow(entry: PendingEntry, now = Date.now()): PendingRow {
  const failed = entry.state === 'tr_failed';
  return {
    recId: entry.recId,
    kind: entry.kind || 'rec',
    state: entry.state,
    title: entry.title || (entry.kind === 'import' ? '导入的录音' : '录音'),
    titleRaw: entry.title || '',
    nativeId: entry.nativeId || '',
    sub: subtitle(entry.state, countDown(entry, now)),
    pct: percentage(entry, now),
    failed,
    draftReady: entry.draftSeen,
    draftCount: (entry.draftDecisions || 0) + (entry.draftTodos || 0),
    tag: failed ? '需处理' : entry.draftSeen ? '初稿可读' : '处理中',
    local: false,
  };
}
