import { telemetry } from '../core';
import { announce } from './announcements';
import type { PendingRow } from './types';

// The one row between the end of a recording and the creation of its record by the service. It is never stored:
// after a restart, the stored upload or the shell's unfinished session stands for the recording.

const UPLOADING = '__uploading__';
/** Long enough for a large recording over a mobile network. */
const CEILING_MS = 15 * 60_000;

export interface PlaceholderOptions {
  kind?: 'rec' | 'import';
  title?: string;
  nativeId?: string;
}

interface Placeholder extends Required<PlaceholderOptions> {
  at: number;
}

/** A second recording may be stopped while the first is still uploaded. The latest has the row. */
let waiting: Placeholder[] = [];

/** Returns what takes this very placeholder down again. */
export function putPlaceholder({ kind, title, nativeId }: PlaceholderOptions = {}): () => void {
  const mine: Placeholder = { kind: kind === 'import' ? 'import' : 'rec', title: title || '刚录的这条', nativeId: nativeId || '', at: Date.now() };
  waiting.push(mine);
  announce(rowOf(mine));
  return () => takeDown([mine]);
}

export const clearPlaceholder = () => takeDown(waiting);

function takeDown(ended: Placeholder[]): void {
  if (drop(ended)) announce({ recId: UPLOADING, state: 'gone' });
}

function drop(ended: Placeholder[]): boolean {
  const before = waiting.length;
  waiting = waiting.filter((one) => !ended.includes(one));
  return waiting.length < before;
}

/**
 * The record exists: its entry takes over the row, and with it the native session. When it isn't certain whose row it
 * is, the row stays until its own upload ends.
 */
export function takePlaceholder(kind: 'rec' | 'import', nativeId = ''): string {
  const [mine, ...others] = waiting.filter((one) => one.kind === kind && (!nativeId || !one.nativeId || one.nativeId === nativeId));
  if (!mine || others.length > 0) return '';
  drop([mine]);
  return mine.nativeId;
}

export const placeholderNativeIds = () => waiting.map(({ nativeId }) => nativeId);

export function placeholderRow(): PendingRow | null {
  const tooOld = waiting.filter(({ at }) => Date.now() - at > CEILING_MS);
  if (drop(tooOld)) {
    // Whoever asks for rows may be listening to announcements.
    setTimeout(() => {
      for (const { kind, at } of tooOld) telemetry('placeholder_ttl_expired', 'warn', '占位行超时自动收回', { kind, ageMs: Date.now() - at });
      announce({ recId: UPLOADING, state: 'gone' });
    });
  }
  const latest = waiting.at(-1);
  return latest ? rowOf(latest) : null;
}

function rowOf({ kind, title, nativeId }: Placeholder): PendingRow {
  return {
    recId: UPLOADING,
    kind,
    title,
    titleRaw: title,
    nativeId,
    sub: navigator.onLine ? '上传中 · 原音已存本机' : '等待网络 · 原音已存本机',
    state: 'uploading',
    pct: 2,
    failed: false,
    draftReady: false,
    draftCount: 0,
    tag: '处理中',
    local: true,
  };
}
