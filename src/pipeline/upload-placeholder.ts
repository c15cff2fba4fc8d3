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

let current: Placeholder | null = null;

/** Returns what takes this very placeholder down again. */
export function putPlaceholder({ kind, title, nativeId }: PlaceholderOptions = {}): () => void {
  const mine: Placeholder = { kind: kind === 'import' ? 'import' : 'rec', title: title || '刚录的这条', nativeId: nativeId || '', at: Date.now() };
  current = mine;
  announce(rowOf(mine));
  return () => {
    if (current === mine) clearPlaceholder();
  };
}

export function clearPlaceholder(): void {
  if (!current) return;
  current = null;
  announce({ recId: UPLOADING, state: 'gone' });
}

/** The record exists: its entry takes over the row, and with it the native session. An import leaves a recording's row alone. */
export function takePlaceholder(kind: 'rec' | 'import'): string {
  if (current?.kind !== kind) return '';
  const { nativeId } = current;
  current = null;
  return nativeId;
}

export const placeholderNativeId = () => current?.nativeId;

export function placeholderRow(): PendingRow | null {
  if (!current) return null;
  const { kind, at } = current;
  const ageMs = Date.now() - at;
  if (ageMs <= CEILING_MS) return rowOf(current);
  current = null;
  // Whoever asks for rows may be listening to announcements.
  setTimeout(() => {
    telemetry('placeholder_ttl_expired', 'warn', '占位行超时自动收回', { kind, ageMs });
    announce({ recId: UPLOADING, state: 'gone' });
  });
  return null;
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
