import type { Recording, RecordState } from '../core';
import type { Kept } from './uploads/kept';

// The data types of the pipeline's interface.

/** A recording whose minutes are awaited. Stored, to be followed after a restart. */
export interface PendingEntry {
  recId: string;
  /** The shell's recording session; "" for none. */
  nativeId: string;
  kind: 'rec' | 'import';
  title: string;
  durationSec: number;
  etaSec: number;
  state: RecordState;
  startedAt: number;
  lastPollAt: number;
  /** The number of requests for missing minutes. */
  tries: number;
  localAudio: LocalAudio | null;
  draftSeen: boolean;
  draftDecisions: number;
  draftTodos: number;
  /** Unused here; earlier versions of the app read it. */
  summaryRetried: boolean;
  expiredAt?: number;
  /** The last remaining time shown, in seconds: it never grows. */
  _lastRemain?: number;
  /** The open record was renewed when its transcript became ready; true if its minutes were there too. */
  _segLoaded?: boolean;
  /** The summary that is being made anew. */
  oldSummary?: string;
  /** The user has seen the minutes during the further processing. */
  areSeen?: boolean;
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
  /** The live captions of the recording, to read while waiting. */
  draft?: string;
  wantsSummary?: boolean;
}

/** The list row of a recording in progress. */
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
  /** Part of the sound exists only in the open page's memory. */
  isUnsaved?: boolean;
  /** The row is a placeholder: the upload has no record yet. */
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
  /** The number of entries that have expired. */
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
  /** The shell hasn't confirmed that the recording is finished. */
  unfinished?: boolean;
}

export interface QueuedUploadSummary {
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
  /** The upload has had no answer for so long that its row offers buttons. */
  isLate: boolean;
}

export interface QueueSummary {
  pending: number;
  failed: number;
  items: QueuedUploadSummary[];
}

declare module '../core/events' {
  interface AppEvents {
    'pending-changed': PendingEvent;
    'unsent-changed': void;
  }
}
