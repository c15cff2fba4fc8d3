import { announce } from './announcements';
import { isOwn, recordingOwner } from '../owner';
import type { PendingRow } from '../types';
import { BY_SHELL, isSafe, whereIs, type Kept } from '../uploads/kept';

// The row between the end of a recording and the creation of its record by the service. It is never stored: after a
// restart, the stored upload or the shell's unfinished session stands for the recording.

const UPLOADING = '__uploading__';

export interface PlaceholderOptions {
  kind?: 'rec' | 'import';
  title?: string;
  nativeId?: string;
  /** Whose it is, by default of who is signed in. */
  owner?: string;
  /** By default, the shell has the sound. */
  kept?: () => Kept;
}

type Placeholder = PlaceholderOptions & Required<Pick<PlaceholderOptions, 'kind' | 'title' | 'nativeId'>>;

/** A second recording may be stopped while the first is still uploaded. */
let waiting: Placeholder[] = [];

/** Returns what takes this very placeholder down again. */
export function putPlaceholder({ kind, title, nativeId, owner = recordingOwner(), kept }: PlaceholderOptions = {}): () => void {
  const mine: Placeholder = { kind: kind === 'import' ? 'import' : 'rec', title: title || '刚录的这条', nativeId: nativeId || '', owner, kept };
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

/** The latest first; it has the id that is known outside. The next user has no part in them. */
export const placeholderRows = () => waiting.filter(({ owner }) => isOwn(owner)).reverse().map(rowOf);

function rowOf({ kind, title, nativeId, kept = () => BY_SHELL }: Placeholder, place = 0): PendingRow {
  return {
    recId: `${UPLOADING}${place || ''}`,
    kind,
    title,
    titleRaw: title,
    nativeId,
    sub: `${navigator.onLine ? '上传中' : '等待网络'} · ${whereIs(kept(), 'sending')}`,
    state: 'uploading',
    pct: 2,
    failed: false,
    isUnsaved: !isSafe(kept()),
    draftReady: false,
    draftCount: 0,
    tag: '处理中',
    local: true,
  };
}
