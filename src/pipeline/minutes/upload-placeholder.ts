import { announce } from './announcements';
import { isOwn, recordingOwner } from '../owner';
import type { PendingRow } from '../types';
import { BY_SHELL, isSafe, whereIs, type Kept } from '../uploads/kept';

// The row of a recording between its end and the creation of its record by the service. It isn't stored: after a restart,
// the stored upload or the shell's unfinished session has its own row.

const UPLOADING = '__uploading__';

interface PlaceholderOptions {
  kind?: 'rec' | 'import';
  title?: string;
  nativeId?: string;
  /** The signed-in user by default. */
  owner?: string;
  /** Where the sound is; by default, the shell has all of it. */
  kept?: () => Kept;
}

type Placeholder = PlaceholderOptions & Required<Pick<PlaceholderOptions, 'kind' | 'title' | 'nativeId'>>;

/** More than one when a recording ends during the upload of the last one. */
let waiting: Placeholder[] = [];

/** Returns the function that removes this placeholder. */
export function putPlaceholder({ kind, title, nativeId, owner = recordingOwner(), kept }: PlaceholderOptions = {}): () => void {
  const added: Placeholder = {
    kind: kind === 'import' ? 'import' : 'rec',
    title: title || '刚录的这条',
    nativeId: nativeId || '',
    owner,
    kept,
  };
  waiting.push(added);
  announce(rowOf(added));
  return () => removeAndAnnounce([added]);
}

export const clearPlaceholder = () => removeAndAnnounce(waiting);

function removeAndAnnounce(ended: Placeholder[]): void {
  if (remove(ended)) announce({ recId: UPLOADING, state: 'gone' });
}

function remove(ended: Placeholder[]): boolean {
  const before = waiting.length;
  waiting = waiting.filter((one) => !ended.includes(one));
  return waiting.length < before;
}

/**
 * Removes the placeholder of a record that now exists, and returns its native session. When several placeholders match, all
 * stay until their own uploads end.
 */
export function takePlaceholder(kind: 'rec' | 'import', nativeId = ''): string {
  const matches = waiting.filter((one) => one.kind === kind && (!nativeId || !one.nativeId || one.nativeId === nativeId));
  const [match, ...others] = matches;
  if (!match || others.length > 0) return '';
  remove([match]);
  return match.nativeId;
}

export const placeholderNativeIds = () => waiting.map(({ nativeId }) => nativeId);

/** The present user's placeholders, latest first. The latest has the id that scripts outside the bundle know. */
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
