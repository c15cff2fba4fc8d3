import type { Word } from './recorder-state';

/** What records the sound: the page itself or the native shell. */
export interface Capture {
  /** The shell's session id; "" when the page records. */
  readonly nativeId: string;
  /** The microphone that the page has open; null when the shell records. */
  readonly microphone: MediaStream | null;
  /** How loud it is at this moment, 0 to 1; null when that can't be told. */
  level(): number | null;
  /** Rejects when the recorder refuses. */
  pause(): Promise<void>;
  resume(): Promise<void>;
  /** False when the recorder has no way to say what it does. */
  canTell(): boolean;
  /** What it does, and how many seconds it has recorded; nothing when it doesn't say. */
  ask(): Promise<{ word: Word; seconds?: number } | undefined>;
  /** Ends the recording and drops what was recorded. */
  discard(): Promise<void>;
}
