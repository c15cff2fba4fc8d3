import { clipped, fmtDur, fmtTime, fmtWhen, type IconName } from '../core';
import type { ImportTaskView } from '../imports';
import { BY_SHELL, isSafe, reasonAgainstUpload, soundAddress, whereIs, type PendingRow, type QueuedUploadSummary } from '../pipeline';
import type { RecoverableSession } from '../shell';
import { factsOf } from './record-facts';

// Rows for local work: recordings and imports on this device without a finished record.

export type TaskAction = 'recover' | 'export-local' | 'retry' | 'delete' | 'cancel' | 'reselect' | 'remove' | 'pending-open' | 'pen-sync';

export interface TaskButton {
  action: TaskAction;
  label: string;
}

interface Row {
  /** Identifies the row within the list. */
  key: string;
  /** The row needs an action of the user. */
  needs: boolean;
  icon: IconName;
  title: string;
  /** When a recording was made, and its length: many have the same title. */
  made?: { when: string; length: string };
  sub: string;
  /** The start of the work. Rows without it are listed first today. */
  at?: number;
  /** The row disappears once this record is listed. */
  replacedBy?: string;
  primary?: TaskButton;
  secondary?: TaskButton;
}

/** A row of another feature, which handles its actions itself. */
interface ContributedRow {
  kind: 'contributed';
  run?(): unknown;
  /** Runs when the row is tapped. */
  open?(): unknown;
}

export type TaskRow = Row &
  (
    | { kind: 'recover'; session: RecoverableSession }
    | { kind: 'upload'; item: QueuedUploadSummary }
    | { kind: 'import'; task: ImportTaskView }
    | { kind: 'pending'; recId: string }
    | ContributedRow
  );

const STUCK_AFTER_MS = 30 * 60_000;
const EXPORT: TaskButton = { action: 'export-local', label: '导出原音' };
const RECOVER: TaskButton = { action: 'recover', label: '重试' };
const RETRY: TaskButton = { action: 'retry', label: '重试' };
const DELETE: TaskButton = { action: 'delete', label: '删除本机录音' };
const REMOVE: TaskButton = { action: 'remove', label: '移除' };
const CLAIM = '上传到我的账号';
/** Work with an unknown owner, which the user has to claim first. */
const OWNERLESS = { needs: true, icon: 'warning', sub: '不确定是谁的录音 · 不会自动上传' } as const;

/** Some recordings that can't be finished have no file. */
const isExportable = (session: RecoverableSession) => soundAddress(session) !== undefined || window.__kxExportNativeAudio !== undefined;

/** A native recording that was never finished or uploaded. `canDelete`: the shell can delete it. */
export function recoverRow(session: RecoverableSession, now: number, canDelete = false): TaskRow {
  const { id, state, startedAt, title, durationSec, finalizeAttempts = 0, lastFinalizeError } = session;
  const waitsTooLong = !!startedAt && now - startedAt > STUCK_AFTER_MS;
  // Finished, but never sent automatically: too short, silent or too long.
  const refused = state === 'ready' ? reasonAgainstUpload(session) : null;
  const needs = state !== 'finalizing' && (finalizeAttempts >= 1 || waitsTooLong || refused !== null);
  const isShort = refused === 'too_short' || refused === 'too_small';
  const reason = lastFinalizeError === 'no_complete_segments' || refused === 'silent' ? '没有听到说话' : isShort ? '录音太短' : '没能整理成功';
  const place = whereIs(BY_SHELL, 'waiting');
  const isTooLong = refused === 'over_limit';
  // The service rejects recordings of this length, so there is no retry.
  const whenTooLong = { primary: EXPORT, ...(canDelete && { secondary: DELETE }) };
  const whenNeeded = { primary: RECOVER, secondary: canDelete && !isExportable(session) ? DELETE : EXPORT };
  return {
    kind: 'recover',
    session,
    key: `recover:${id}`,
    at: startedAt || now,
    needs,
    icon: needs ? 'warning' : 'clock',
    title: title || `录音 · ${fmtTime(new Date(startedAt || now))}`,
    sub: needs ? `${isTooLong ? '录音超过单条上限' : reason} · ${place}` : durationSec ? `${fmtDur(durationSec)} · 整理中` : '整理中',
    ...(isTooLong ? whenTooLong : needs ? whenNeeded : { primary: EXPORT }),
  };
}

export function ownerlessRow(session: RecoverableSession, now: number): TaskRow {
  return { ...recoverRow(session, now), ...OWNERLESS, primary: { action: 'recover', label: CLAIM }, secondary: EXPORT };
}

/** A recording whose upload is waiting or has failed. */
export function uploadRow(item: QueuedUploadSummary, online: boolean): TaskRow {
  const { id, createdAt, durationSec, failed, terminal, title, lastError, kept, isLate } = item;
  const place = whereIs(kept, 'waiting');
  // Only the open page has the audio, or the upload has been without a reply for long.
  const isAtRisk = isLate || !isSafe(kept);
  const waiting = online ? `等待上传 · ${isAtRisk ? place : '将自动重试'}` : `等待网络 · ${place}`;
  // A retry of a rejected recording can't succeed, and there is no other copy.
  const whenFailed = { primary: terminal ? EXPORT : RETRY, secondary: DELETE };
  const whenWaiting = isAtRisk ? { primary: RETRY, secondary: EXPORT } : { primary: { action: 'cancel', label: '管理' } as const };
  return {
    kind: 'upload',
    item,
    key: `upload:${id}`,
    at: createdAt,
    needs: failed || isAtRisk,
    icon: failed || isAtRisk ? 'warning' : 'upload',
    title: title || '本机录音',
    made: factsOf({ id: '', created_at: createdAt, duration_sec: durationSec }),
    sub: failed ? `${shortReason(lastError) || '上传失败'} · ${place}` : isLate ? `还在上传 · ${place}` : waiting,
    ...(failed ? whenFailed : whenWaiting),
  };
}

/** The error may contain the service's whole reply after the status: "HTTP 413 — {…}". */
function shortReason(error: string): string {
  let reason = error.replace(/^HTTP\s+\d+\s*—\s*/, '').trim();
  try {
    const reply = JSON.parse(reason) as { error?: { message?: string } } | null;
    reason = reply?.error?.message ?? reason;
  } catch {
    // The reply is plain text, not JSON.
  }
  // Browsers' English messages ("Failed to fetch") don't help the user.
  if (!/\p{Script=Han}/u.test(reason)) return '';
  return clipped(reason, 11);
}

const UNTOUCHED = '来源文件不会被修改';

export function importRow(task: ImportTaskView): TaskRow {
  const { tid, name, state, userState, pct, err, retryable, recId, sourceKind, createdAt, isPlanned, isOwnerless } = task;
  const fromCard = sourceKind === 'pen';
  // File names from the card don't identify a recording.
  const when = fromCard ? fmtWhen(createdAt) : '';
  const row = { kind: 'import', task, key: `import:${tid}` } as const;
  if (isOwnerless) {
    const title = when ? `卡片录音 · ${when}` : name;
    return { ...row, ...OWNERLESS, title, primary: { action: 'retry', label: CLAIM }, secondary: REMOVE };
  }
  const failed = userState === 'failed' && !isPlanned;
  const progress = {
    uploading: state === 'uploading' && pct > 0 ? `上传中 ${Math.round(pct)}%` : '上传中',
    waiting_network: '等待网络 · 联网后自动继续',
    processing: '处理中 · 正在转写和整理',
    done: '',
    failed: isPlanned ? `${err || '等待上传'} · 将自动重试` : err || '导入未完成',
  }[userState];
  // The card has deleted its copy, so the file can't be chosen again.
  const again: TaskButton | false = retryable ? RETRY : !fromCard && { action: 'reselect', label: '重新选择' };
  const whenFailed = again ? { primary: again, secondary: REMOVE } : { primary: REMOVE };
  return {
    ...row,
    // A shell may report a failed upload because an outage hid the record from it: only the record's own row is right.
    replacedBy: failed && state !== 'upload_failed' ? undefined : recId,
    needs: failed,
    icon: failed ? 'warning' : 'upload',
    title: failed && fromCard ? '未能整理' : name,
    sub: [when, progress, !fromCard && !progress.includes(UNTOUCHED) && UNTOUCHED].filter(Boolean).join(' · '),
    ...(failed ? whenFailed : isPlanned && { primary: RETRY }),
  };
}

/** A recording whose minutes are being made. `nativeTitle`: the name of its native recording. */
export function pendingRow(row: PendingRow, nativeTitle?: string): TaskRow {
  const { recId, title, titleRaw, sub, failed, isUnsaved = false, draftReady, draftCount, local } = row;
  return {
    kind: 'pending',
    recId,
    key: `pending:${recId}`,
    replacedBy: recId,
    needs: failed || isUnsaved,
    icon: failed || isUnsaved ? 'warning' : draftReady ? 'check' : 'clock',
    title: (!titleRaw && nativeTitle) || title,
    sub: draftReady && draftCount > 0 ? `${sub} · 初稿已可读 ${draftCount} 条` : sub,
    ...(!failed && !local && { primary: { action: 'pending-open', label: draftReady ? '看初稿' : '查看' } }),
  };
}
