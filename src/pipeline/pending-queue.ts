import type { Record } from '../core';
import type { EnqueueOptions, PendingEntry, PendingRow } from './types';

/** Follows recordings until their minutes are ready. Published as `__kxPending`. */
export const pending = {
  enqueue(_record: Record, _kind: 'rec' | 'import' = 'rec', _options: EnqueueOptions = {}): void {},
  /** Native sessions that an entry or the upload placeholder already stands for. */
  claimedNativeIds: (): { [id: string]: 1 } => ({}),
  has: (_recId: string): boolean => false,
  get: (_recId: string): PendingEntry | null => null,
  rows: (): PendingRow[] => [],
  /** Puts up the one row between a stop and the record's creation; returns what takes it down again. */
  placeholder: (_options: { kind: 'rec' | 'import'; nativeId?: string; title?: string }): (() => void) => () => undefined,
  kick(): void {},
  /** Opens a pending recording: its progress, or its minutes once a draft is readable. */
  open: async (_recId: string): Promise<void> => undefined,
  /** Forgets a record that was deleted. */
  drop(_recId: string): void {},
};
