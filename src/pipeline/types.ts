import type { Recording, RecordState } from '../core';
import type { Kept } from './uploads/kept';

// What the pipeline tells and takes. Recording, library and detail are written against these shapes.

/** A recording whose minutes are awaited; stored, so that it is followed over restarts. */
export interface PendingEntry {
  recId: string;
  /** The native recorder session that this entry stands for; "" when none. */
  nativeId: string;
  kind: 'rec' | 'import';
  title: string;
  durationSec: number;
  etaSec: number;
  state: RecordState;
  startedAt: number;
  lastPollAt: number;
  /** How often missing minutes were asked for. */
  tries: number;
  localAudio: LocalAudio | null;
  draftSeen: boolean;
  draftDecisions: number;
  draftTodos: number;
  /** Written for older versions. */
  summaryRetried: boolean;
  expiredAt?: number;
  /** The last remaining time shown, in seconds: it never rises. */
  _lastRemain?: number;
  /** The open record was refreshed when its transcript became ready. */
  _segLoaded?: boolean;
  /** False when the user wanted no minutes for an import. */
  wantsSummary?: boolean;
}

export interface LocalAudio {
  url: string;
  dur: number;
}

export interface EnqueueOptions {
  nativeId?: string;
  localAudio?: LocalAudio | null;
  /** The live captions of this very recording, to read while waiting. */
  draft?: string;
  wantsSummary?: boolean;
}

/** One row of work in progress, as every list draws it. */
export interface PendingRow {
  recId: string;
  kind: 'rec' | 'import';
  state: RecordState | 'uploading';
  /** The title to show; `titleRaw` is empty when the recording has no name of its own yet. */
  title: string;
  titleRaw: string;
  nativeId: string;
  sub: string;
  pct: number;
  failed: boolean;
  draftReady: boolean;
  draftCount: number;
  /** 需处理, 初稿可读 or 处理中 */
  tag: string;
  /** Only the open page has its sound. */
  isUnsaved?: boolean;
  /** The placeholder of an upload that has no record yet. */
  local: boolean;
}

/** Payload of the event "pending-changed". */
export interface PendingEvent {
  recId?: string;
  state?: RecordState | 'uploading' | 'gone';
  kind?: 'rec' | 'import';
  sub?: string;
  remainText?: string;
  pct?: number;
  data?: Recording | null;
  /** Counts of the record's minutes. */
  decisions?: number;
  todos?: number;
  draftJustReady?: true;
  /** How many entries ran out of time. */
  expired?: number;
}

export interface WebUploadPayload {
  blob: Blob;
  title: string;
  duration_sec: number;
  audioExt: string;
  client_ref: string;
  dft: string;
  language: string;
  /** JSON text of the first attempt's metadata; absent in items of older versions. */
  metadata?: string;
}

export interface NativeUploadPayload {
  id: string;
  title: string;
  duration_sec: number;
  client_ref: string;
  dft: string;
  format?: string;
  capture_recovered?: boolean;
  segment_count?: number;
  metadata?: string;
  size_bytes?: number;
  /** The shell hasn't said yet that it has made a file of it. */
  unfinished?: boolean;
}

export interface OfflineItemSummary {
  id: number;
  type: 'web' | 'native';
  retries: number;
  failed: boolean;
  terminal: boolean;
  createdAt: number;
  nextRetryAt: number;
  lastError: string;
  nativeId: string;
  title: string;
  durationSec: number;
  kept: Kept;
  /** It is being sent, and there has been no answer for so long that its user may want to do something about it. */
  isLate: boolean;
}

export interface OfflineSummary {
  pending: number;
  failed: number;
  items: OfflineItemSummary[];
}

declare module '../core/events' {
  interface AppEvents {
    'pending-changed': PendingEvent;
    'offline-changed': void;
  }
}
