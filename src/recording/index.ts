/*
 * Connects recording to the rest of the app: `installRecording` registers the operations on `App`,
 * hooks into signing in and leaving, and installs the views and controls. A tap goes through
 * `toggleRecord` to the start or stop operation, and a stop ends in `finishRecording` for page and
 * shell recordings alike. Operations call one another through `App`, so one replaced with `define`
 * takes effect everywhere. Some modules for kept recordings are loaded only when needed.
 */
import { atSignIn } from '../account';
import { App, define, fetchAhead } from '../core';
import { newKey, whenUserLeaves } from '../net';
import type { RecoverableSession } from '../shell';
import { installActions } from './actions';
import { installCaptions } from './captions';
import { installClock } from './clock';
import { currentRecording, installRecordingState } from './current';
import { uploadAudio } from './in-page/page-upload';
import { NativeCapture } from './in-shell/native-capture';
import { uploadNative } from './in-shell/native-upload';
import { installRecordButton, installRecordRow } from './record-row';
import { cancelRecording, finishRecording, startNative, startRecording } from './recording';
import { installRecordingView } from './recording-view';
import { installStickyBar } from './sticky-bar';
import { installNativeWarnings } from './warnings';
import './recording.css';

export { paragraphsOf } from './captions/paragraphs';
export { captions } from './captions';
export { currentRecording } from './current';

/** Finishes and uploads a recording that the shell has kept. Works before the recovery at the start has begun. */
export const recoverByHand = async (kept: RecoverableSession): Promise<boolean> =>
  (await import('./in-shell/shell-recovery')).recoverByHand(kept);

/**
 * Adds only types to the core's interfaces; the functions exist once `installRecording` has run.
 */
declare module '../core/app' {
  interface AppOperations {
    toggleRecord(): Promise<void>;
    _startRecord(): Promise<void>;
    _startNative(): Promise<void>;
    /** Done: ends the running recording and sends it. */
    _stopRecord(): Promise<void>;
    _stopNative(): Promise<void>;
    /**
     * `typeof` ties the operation to the signature of its implementation, so changing that shows
     * up at the callers.
     */
    _uploadAudio: typeof uploadAudio;
    _uploadNative: typeof uploadNative;
    _newClientRef(): string;
  }
  interface AppState {
    /** The record created by this page's last upload. */
    _freshRecId?: string;
  }
}

export function installRecording(): void {
  define({
    toggleRecord: () => (App.recording ? App._stopRecord() : App._startRecord()),
    _startRecord: startRecording,
    _startNative: startNative,
    // The running recording's capture decides, not whether a shell is present. With no recording
    // the test is false and `finishRecording` is called directly.
    _stopRecord: () => (currentRecording()?.capture instanceof NativeCapture ? App._stopNative() : finishRecording()),
    _stopNative: finishRecording,
    _uploadAudio: uploadAudio,
    _uploadNative: uploadNative,
    _newClientRef: newKey,
    _finishNative: (id) => import('./in-shell/finish-unended').then(({ finishUnended }) => finishUnended(id)),
  });
  // When the module can't be had, the optional call gives undefined instead of failing the
  // sign-in.
  atSignIn.kept = async () => (await fetchAhead(() => import('./at-sign-in')))?.textAtSignIn();
  installRecordingState();
  // A guest's recording continues, and goes to the account that the guest signs in to.
  whenUserLeaves((deleted) => void (currentRecording()?.owner && (deleted ? cancelRecording() : finishRecording())));
  installRecordingView();
  installRecordRow();
  installRecordButton();
  installStickyBar();
  installClock();
  installNativeWarnings();
  installCaptions();
  installActions();
}
