import type { ReportedState } from './recorder-state';

/** The recorder of one recording: the page itself or the native shell. */
export interface Capture {
  /** The shell's session id; "" when the page records. */
  readonly nativeId: string;
  /** The microphone that the page has open; null when the shell records. */
  readonly microphone: MediaStream | null;
  /** The present sound level, 0 to 1; null when it is unknown. */
  level(): number | null;
  /** Rejects when the recorder refuses. */
  pause(): Promise<void>;
  resume(): Promise<void>;
  /** False when the recorder has no status call. */
  canReport(): boolean;
  /** The recorder's state and the seconds recorded so far; undefined when it gives no clear answer. */
  report(): Promise<{ state: ReportedState; seconds?: number } | undefined>;
  /** Ends the recording and deletes its sound. */
  discard(): Promise<void>;
}
