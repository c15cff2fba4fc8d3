import { activeView, App, emit, focusHeading, isInOverlay, noteChange, showError, telemetry, toast, viewElement } from '../core';
import { holdReload } from '../net';
import { isOwn, noteNative, pending, recordingOwner, whereIs } from '../pipeline';
import { injected } from '../shell';
import { holdKeepAlive } from '../shell/keep-alive';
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
import { messageOf } from './upload';
import { follow, heldChanged, warnOfLowStorage } from './warnings';

// The road of every recording: start, pause and resume, done or cancel. What follows a stop is told in the stopped.ts of either recorder.

let starting: Promise<void> | null = null;

export async function startRecording(): Promise<void> {
  if (currentRecording()) return;
  if (starting) askToGiveUp();
  starting ??= start().finally(() => (starting = null));
  await starting;
}

async function start(): Promise<void> {
  // Whoever is being asked for the microphone mustn't lose the recording to a new build.
  const allowReload = holdReload('recording starts');
  const owner = recordingOwner();
  try {
    await (canRecordNatively() ? App._startNative() : startInPage());
    // Signed out before the microphone was opened: nobody may be heard at the sign-in screen, or by the next user.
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
    // What is said before the recorder has begun is in no file.
    session.stopClock();
    await capture.begin(session, { changed: () => void session.recorder.lookAgain(), heldBySystem: () => heldChanged(session) });
    session.resumeClock();
  } catch (error) {
    // Another app has the microphone, perhaps a call: no permission is missing.
    const isTaken = (error as Error).name === 'NotReadableError';
    return void showError(isTaken ? 'start-fail' : 'mic-blocked', { detail: messageOf(error) });
  }
  begin(session, from);
  // One that others have open already may be held by a call.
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
    return lookForStray();
  }
  if (!capture) return;
  shellRecorder.unended = null;
  const session = new RecordingSession(capture, App._newClientRef());
  noteSession(session);
  begin(session, from);
}

/** Whatever the shell has answered, it may record all the same. */
const lookForStray = () => void import('./in-shell/stale-recording').then(({ checkLater }) => checkLater());

/** What the shell doesn't know of a recording outlives the page. */
export function noteSession({ capture: { nativeId }, clientRef, owner, marks }: RecordingSession): void {
  if (nativeId) noteNative(nativeId, { clientRef, owner, marks });
}

/** `from` is where the user was when they wanted it: whoever has gone elsewhere meanwhile, or opened something, stays there. */
function begin(session: RecordingSession, from: string | null): void {
  notices.clear();
  const holds = [holdReload('recording'), holdKeepAlive()];
  session.release = () => holds.forEach((release) => release());
  follow(session);
  setCurrentRecording(session);
  App._setRecBtn(true);
  if (activeView() === from && !isInOverlay()) App._switchTo('transcript');
  const { microphone } = session.capture;
  void captions.start(microphone ? { microphone } : { native: true });
}

/** Done: the user is back at the list at once; the rest happens behind. */
export async function finishRecording(): Promise<void> {
  const session = currentRecording();
  if (!session) return;
  const removePlaceholder = pending.placeholder({ nativeId: session.capture.nativeId, owner: session.owner, kept: () => session.kept });
  session.words = lastWords(session);
  end(session);
  toast(`${whereIs(session.kept, 'ended')} · 正在转写`);
  try {
    await (session.capture instanceof NativeCapture
      ? sendNativeRecording(session)
      : sendPageRecording(session, session.capture));
  } finally {
    removePlaceholder();
    session.release();
    // What wasn't sent stays with the shell, and has its own row from now on.
    emit('offline-changed');
  }
}

/** Ends the recording and keeps nothing of it. */
export async function cancelRecording(): Promise<void> {
  const session = currentRecording();
  if (!session) return;
  end(session);
  try {
    await Promise.all([noteEnding(session.capture.discard()), captions.stop()]);
  } catch (error) {
    telemetry('rec_cancel_fail', 'warn', messageOf(error));
    lookForStray();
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
  // Done may be pressed in the notification: that turns no other page.
  if (['transcript', 'rec'].includes(activeView() ?? '')) App._switchTo('rec');
  // Also in the list, where no view changes.
  noteChange();
  // The list's own controls of a recording have gone with it.
  if (focused?.closest('.kx-recrow-actions')) focusHeading(viewElement('rec'));
}

async function lastWords(session: RecordingSession): Promise<void> {
  session.draft = captions.text();
  // The sound is sent, whatever fails here.
  session.draft = await captions.stop().catch(() => session.draft);
}

export function togglePause(): void {
  const session = currentRecording();
  if (!session || session.recorder.hasEnded) return;
  const isPause = !session.recorder.isPaused;
  vibrate(10);
  telemetry(isPause ? 'rec_pause' : 'rec_resume', 'info', `${session.kind} ${isPause ? 'pause' : 'resume'}`);
  void session.recorder.want(isPause ? 'paused' : 'recording');
}

export function vibrate(ms: number): void {
  void injected()?.vibrate?.(ms)?.catch(() => undefined);
}
