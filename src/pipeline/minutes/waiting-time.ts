import type { RecordState } from '../../core';
import type { PendingEntry, PendingRow } from '../types';

// The remaining time of a recording and the text of its row, shared by all lists and the progress screen.

type Timed = Pick<PendingEntry, 'durationSec' | 'etaSec' | 'startedAt' | 'state' | '_lastRemain'>;

/** The expected total, in seconds: the service's estimate, which includes its queue, or a generous one of our own. */
export function totalSeconds(durationSec: number, serverEstimate?: number): number {
  if (serverEstimate && Number.isFinite(serverEstimate) && serverEstimate > 0) return Math.round(serverEstimate);
  return Math.round(0.2 * (durationSec || 0) + 15);
}

/**
 * The remaining time to show, in steps of ten. The entry remembers it: it never grows, even when the device's clock is set
 * back.
 */
export function countDown(entry: Timed, now = Date.now()): number {
  const left = Math.max(0, totalSeconds(entry.durationSec, entry.etaSec) - Math.floor((now - entry.startedAt) / 1000));
  entry._lastRemain = Math.min(left - (left % 10), entry._lastRemain ?? Infinity);
  return entry._lastRemain;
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

/** Up to 80 for the transcript, which is most of the work, and 85 while the minutes are written. */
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
    kind: entry.kind,
    state: entry.state,
    title: entry.title || (entry.kind === 'import' ? '导入的录音' : '录音'),
    titleRaw: entry.title,
    nativeId: entry.nativeId,
    sub: subtitle(entry.state, countDown(entry, now)),
    pct: percentage(entry, now),
    failed,
    draftReady: entry.draftSeen,
    draftCount: entry.draftDecisions + entry.draftTodos,
    tag: failed ? '需处理' : entry.draftSeen ? '初稿可读' : '处理中',
    local: false,
  };
}
