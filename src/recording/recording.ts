import { activeView, App, emit, focusHeading, isInOverlay, noteChange, showError, telemetry, toast, viewElement } from '../core';
import { holdReload } from '../net';
import { isOwn, messageOf, noteNative, pending, recordingOwner, whereIs } from '../pipeline';
import { injected } from '../shell';
import { AFTERWARDS, holdKeepAlive, type KeepAliveNotice } from '../shell/keep-alive';
import { captions } from './captions';
import { currentRecording, setCurrentRecording } from './current';
import { canRecordInPage, PageCapture } from './in-page/page-capture';
import { sendPageRecording } from './in-page/stopped';
import { askToGiveUp, openNative } from './in-shell/late-start';
import { canRecordNatively, NativeCapture } from './in-shell/native-capture';
import { noteEnding, shellRecorder } from './in-shell/shell-recorder';
import { sendNativeRecording } from './in-shell/stopped';
import { notices } from './notices';
import { RecordingSession } from './session';
import { follow, heldChanged, warnOfLowStorage } from './warnings';

// Start, pause, resume, end and cancel of every recording. Each recorder's stopped.ts takes over from there.

let starting: Promise<void> | null = null;

export async function startRecording(): Promise<void> {
  if (currentRecording()) return;
  if (starting) askToGiveUp();
  starting ??= start().finally(() => (starting = null));
  await starting;
}

async function start(): Promise<void> {
  // A new build must not reload the page during the microphone prompt.
  const allowReload = holdReload('recording starts');
  const owner = recordingOwner();
  try {
    await (canRecordNatively() ? App._startNative() : startInPage());
    // The user has signed out before the microphone was open: the sign-in screen and the next user must not be recorded.
    if (!isOwn(owner)) await cancelRecording();
  } finally {
    allowReload();
  }
}

async function startInPage(): Promise<void> {
  if (!canRecordInPage()) return void showError('no-api');
  const from = activeView();
  let session: RecordingSession;
  try {
    const capture = await PageCapture.open();
    session = new RecordingSession(capture, App._newClientRef());
    // The clock starts with the recorder: earlier sound is in no file.
    session.stopClock();
    await capture.begin(session, { changed: () => void session.recorder.check(), heldBySystem: () => heldChanged(session) });
    session.resumeClock();
  } catch (error) {
    // NotReadableError: another app, perhaps a call, uses the microphone. No permission is missing.
    const isTaken = (error as Error).name === 'NotReadableError';
    return void showError(isTaken ? 'start-fail' : 'mic-blocked', { detail: messageOf(error) });
  }
  begin(session, from);
  // A microphone that was open before may be muted already, by a call.
  heldChanged(session);
  void warnOfLowStorage();
}

export async function startNative(): Promise<void> {
  vibrate(15);
  const from = activeView();
  let capture: NativeCapture | null;
  try {
    capture = await openNative();
  } catch (error) {
    showError('start-fail', { detail: messageOf(error) });
    return checkForStray();
  }
  if (!capture) return;
  shellRecorder.unended = null;
  const session = new RecordingSession(capture, App._newClientRef());
  noteSession(session);
  begin(session, from);
}

/** A shell that has reported a failure may still be recording. */
const checkForStray = () => void import('./in-shell/stray-check').then(({ checkLater }) => checkLater());

/** Stores the data that the shell doesn't have of a recording: they must outlive the page. */
export function noteSession({ capture: { nativeId }, clientRef, owner, marks }: RecordingSession): void {
  if (nativeId) noteNative(nativeId, { clientRef, owner, marks });
}

/** `from` is the view where the user started the recording. One who has left it since, or opened a sheet, stays there. */
function begin(session: RecordingSession, from: string | null): void {
  notices.clear();
  hold(session);
  follow(session);
  setCurrentRecording(session);
  App._setRecBtn(true);
  if (activeView() === from && !isInOverlay()) App._switchTo('transcript');
  const { microphone } = session.capture;
  void captions.start(microphone ? { microphone } : { native: true });
}

/** Keeps the app alive for the session. `notice` replaces the shell's notification of a running recording. */
function hold(session: RecordingSession, notice?: KeepAliveNotice): void {
  const releaseLast = session.release;
  const holds = [holdReload('recording'), holdKeepAlive(notice)];
  session.release = () => holds.forEach((release) => release());
  releaseLast();
}

/** Ends the recording. The list is shown at once; saving and upload go on in the background. */
export async function finishRecording(): Promise<void> {
  const session = currentRecording();
  if (!session) return;
  const removePlaceholder = pending.placeholder({ nativeId: session.capture.nativeId, owner: session.owner, kept: () => session.kept });
  session.captionsEnded = endCaptions(session);
  end(session);
  hold(session, AFTERWARDS);
  toast(`${whereIs(session.kept, 'ended')} · 正在转写`);
  try {
    await (session.capture instanceof NativeCapture
      ? sendNativeRecording(session)
      : sendPageRecording(session, session.capture));
  } finally {
    removePlaceholder();
    session.release();
    // A recording that wasn't sent has its own row from now on.
    emit('unsent-changed');
  }
}

/** Ends the recording and deletes its sound. */
export async function cancelRecording(): Promise<void> {
  const session = currentRecording();
  if (!session) return;
  end(session);
  try {
    await Promise.all([noteEnding(session.capture.discard()), captions.stop()]);
  } catch (error) {
    telemetry('rec_cancel_fail', 'warn', messageOf(error));
    checkForStray();
  } finally {
    session.release();
  }
}

function end(session: RecordingSession): void {
  session.recorder.end();
  session.stopClock();
  const focused = document.activeElement;
  setCurrentRecording(null);
  notices.clear();
  App._setRecBtn(false);
  // "Done" in the shell's notification must not switch any other view.
  if (['transcript', 'rec'].includes(activeView() ?? '')) App._switchTo('rec');
  // In the list no view changes, but its content does.
  noteChange();
  // The focused control may have gone with the recording.
  if (focused?.closest('.kx-recrow-actions')) focusHeading(viewElement('rec'));
}

async function endCaptions(session: RecordingSession): Promise<void> {
  session.liveText = captions.text();
  // Failing captions must not hold up the upload.
  session.liveText = await captions.stop().catch(() => session.liveText);
}

export function togglePause(): void {
  const session = currentRecording();
  if (!session || session.recorder.hasEnded) return;
  const isPause = !session.recorder.isPaused;
  vibrate(10);
  telemetry(isPause ? 'rec_pause' : 'rec_resume', 'info', `${session.kind} ${isPause ? 'pause' : 'resume'}`);
  void session.recorder.request(isPause ? 'paused' : 'recording');
}

export const vibrate = (ms: number): void => injected.tell('vibrate', ms);
