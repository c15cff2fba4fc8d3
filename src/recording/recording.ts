import { activeView, App, classifyError, fetchAhead, focusHeading, isInOverlay, noteChange, showError, telemetry, toast, viewElement } from '../core';
import { endSound } from '../core/media';
import { holdReload } from '../net';
import { isOwn, messageOf, noteNative, recordingOwner, whereIs } from '../pipeline';
import { injected } from '../shell';
import { captions } from './captions';
import { currentRecording, setCurrentRecording } from './current';
import { canRecordInPage, PageCapture } from './in-page/page-capture';
import { canRecordNatively, NativeCapture } from './in-shell/native-capture';
import { noteEnding, shellRecorder } from './in-shell/shell-recorder';
import { notices } from './notices';
import { setIdleLabel } from './record-row';
import { save } from './save';
import { RecordingSession } from './session';
import { cutLiveText } from './upload';
import { follow, heldChanged, warnOfLowStorage } from './warnings';

// Start, pause, resume, end and cancel of every recording. `save` takes over from there.

const lateStart = () => import('./in-shell/late-start');

/** Then the user is told that the microphone is awaited: some browsers never answer, and the button pulses already. */
const ANSWER_MS = 3000;

let starting: Promise<void> | null = null;

export async function startRecording(): Promise<void> {
  if (currentRecording()) return;
  if (starting) void fetchAhead(lateStart).then((part) => part?.askToGiveUp());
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
    const capture = await PageCapture.open().finally(setIdleLabel('等待麦克风权限', ANSWER_MS));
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
  let session: RecordingSession | null;
  try {
    session = await openNative().catch(async (error) => (await lateStart()).startLate(error));
  } catch (error) {
    showError(classifyError(error) === 'mic-blocked' ? 'mic-blocked' : 'start-fail', { detail: messageOf(error) });
    return checkForStray();
  }
  if (session) beginNative(session, from);
}

/** Makes the shell start a recording. */
export async function openNative(): Promise<RecordingSession> {
  // The new recording must not contain the playback of an old one.
  endSound();
  return new RecordingSession(await NativeCapture.open(), App._newClientRef());
}

/** Begins a session whose recorder runs: the shell has just started it, or makes this recording for an ended page. */
export function beginNative(session: RecordingSession, from?: string | null): void {
  // The notification may have taken it over in the same moment.
  if (currentRecording()) return;
  shellRecorder.unended = null;
  noteSession(session);
  begin(session, from);
}

/** A shell that has reported a failure may still be recording. */
const checkForStray = () => void import('./in-shell/stray-check').then(({ checkLater }) => checkLater());

/** Stores the marks and captions of a recording, which must outlive the page. */
export function noteSession({ capture, clientRef, owner, marks, liveText }: RecordingSession): void {
  if (capture instanceof PageCapture) capture.note();
  else if (capture.nativeId) noteNative(capture.nativeId, { clientRef, owner, marks, liveText: cutLiveText(liveText) });
}

/** `from` is the view where the user started the recording. One who has left it since, or opened a sheet, stays there. */
function begin(session: RecordingSession, from?: string | null): void {
  notices.clear();
  session.hold();
  follow(session);
  setCurrentRecording(session);
  App._setRecBtn(true);
  if (activeView() === from && !isInOverlay()) App._switchTo('transcript');
  const { microphone } = session.capture;
  void captions.start(microphone ? { microphone } : { native: true });
}

/** Ends the recording. The list is shown at once; saving and upload go on in the background. */
export async function finishRecording(): Promise<void> {
  const session = currentRecording();
  if (!session) return;
  session.captionsEnded = endCaptions(session);
  end(session);
  toast(`${whereIs(session.kept, 'ended')} · 正在转写`);
  await save(session);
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
