import { App, emit } from '../core';
import type { RecordingSession } from './session';

export interface RecordingChange {
  /** True from a successful start until Done or cancel, also while paused. */
  recording: boolean;
  /** The running recording; null for none. */
  session: RecordingSession | null;
}

declare module '../core/app' {
  interface AppState {
    /** For scripts outside the bundle; modules use `currentRecording()`. */
    readonly startedAt?: number;
    readonly _nativeId?: string | null;
    readonly _micStream?: MediaStream | null;
    readonly _recordMarks?: readonly number[];
  }
}

declare module '../core/events' {
  interface AppEvents {
    'recording-changed': RecordingChange;
  }
}

let current: RecordingSession | null = null;

/** The running recording; null for none. A stopped one that is still uploading doesn't count. */
export const currentRecording = (): RecordingSession | null => current;

export function setCurrentRecording(session: RecordingSession | null): void {
  current = session;
  App.recording = session !== null;
  recordingChanged();
}

export function installRecordingState(): void {
  Object.defineProperties(App, {
    startedAt: { get: () => (current ? Date.now() - current.seconds() * 1000 : 0) },
    _nativeId: { get: () => current?.capture.nativeId || null },
    _micStream: { get: () => current?.capture.microphone ?? null },
    _recordMarks: { get: () => current?.marks ?? [] },
  });
}

/** Announces that the running recording was paused, resumed, marked or interrupted. */
export function recordingChanged(): void {
  const root = document.documentElement.classList;
  root.toggle('is-recording', current !== null);
  root.toggle('is-paused', current?.recorder.isPaused ?? false);
  emit('recording-changed', { recording: current !== null, session: current });
}
