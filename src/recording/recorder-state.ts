import type { NativeRecordingStatus, RecoverableSession } from '../shell';

// A recording's clock, buttons, captions and notices follow from two facts: the user's last request and the recorder's
// last report.

export type RequestedState = 'recording' | 'paused';
export type ReportedState = RequestedState | 'ended';
export type RecorderState = ReportedState | 'unknown';

export interface Known {
  /** The user's last request. */
  requested: RequestedState;
  /** The recorder's last report since that request; null for none. */
  reported: ReportedState | null;
  /** Polls since the last one that the recorder has answered. */
  unansweredPolls: number;
}

export const POLL_MS = 1500;
/** After 4.5 seconds without an answer, the recorder's state is unknown. */
const MAX_UNANSWERED = 3;

export function stateOf({ requested, reported, unansweredPolls }: Known): RecorderState {
  return unansweredPolls >= MAX_UNANSWERED ? 'unknown' : (reported ?? requested);
}

/**
 * The state that the shell reports; null when its status is inconclusive. During a pause some shells report `recording`
 * as true, others as false: where `paused` is missing, the state in the shell's list of recordings decides.
 */
export function reportedState({ recording, paused }: NativeRecordingStatus, listed?: RecoverableSession['state']): ReportedState | null {
  if (paused) return 'paused';
  if (recording !== undefined && paused !== undefined) return recording ? 'recording' : 'ended';
  if (listed === 'recording') return 'recording';
  if (listed === 'paused' || listed === 'paused_storage') return 'paused';
  if (listed) return 'ended';
  return recording ? 'recording' : null;
}
