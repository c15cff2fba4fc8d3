import type { NativeRecordingStatus, RecoverableSession } from '../shell';

// What a recording's clock, buttons, captions and notices follow: what the user wants and what the recorder has said.

export type Wish = 'recording' | 'paused';
export type Word = Wish | 'ended';
export type RecorderState = Word | 'unknown';

export interface Known {
  /** The last tap. */
  wish: Wish;
  /** What the recorder has said since that tap; null for nothing. */
  word: Word | null;
  /** How many looks at the recorder were begun since the last one that brought an answer. */
  silentLooks: number;
}

export const LOOK_MS = 1500;
/** After 4.5 seconds nobody can say what the recorder does. */
const SILENT_LOOKS = 3;

export function stateOf({ wish, word, silentLooks }: Known): RecorderState {
  return silentLooks >= SILENT_LOOKS ? 'unknown' : (word ?? wish);
}

/**
 * What the shell says of a recording; null when it doesn't say. A pause may come with any `recording`: where an answer
 * lacks `paused`, the state in the shell's own list of recordings tells more.
 */
export function wordOf({ recording, paused }: NativeRecordingStatus, listed?: RecoverableSession['state']): Word | null {
  if (paused) return 'paused';
  if (recording !== undefined && paused !== undefined) return recording ? 'recording' : 'ended';
  if (listed === 'recording') return 'recording';
  if (listed === 'paused' || listed === 'paused_storage') return 'paused';
  if (listed) return 'ended';
  return recording ? 'recording' : null;
}
