import { App, emit, focusHeading, noteChange, showError, telemetry, toast, viewElement } from '../core';
import { holdReload, within } from '../net';
import { isOwn, noteNative, pending, recordingOwner } from '../pipeline';
import { injected } from '../shell';
import { holdKeepAlive } from '../shell/keep-alive';
import { captions } from './captions';
import { currentRecording, recordingChanged, setCurrentRecording } from './current';
import { canRecordNatively, NativeCapture } from './native-capture';
import { notices } from './notices';
import { canRecordInPage, PageCapture } from './page-capture';
import { RecordingSession } from './session';
import { finishStray, noteEnding, recorderEnds, sendNativeRecording, sendPageRecording, strayLength } from './stopped';
import { messageOf } from './upload';
import { heldBySystem, microphoneLost, warnOfLowStorage } from './warnings';

// The road of every recording: start, pause and resume, done or cancel. What follows a stop is in stopped.ts.

let starting = false;

/** The recorder may run already, and hasn't answered yet. */
export const isStarting = () => starting;

export async function startRecording(): Promise<void> {
  if (starting || currentRecording()) return;
  starting = true;
  const owner = recordingOwner();
  try {
    await (canRecordNatively() ? App._startNative() : startInPage());
    // Signed out before the microphone was opened: nobody may be heard at the sign-in screen, or by the next user.
    if (!isOwn(owner)) await cancelRecording();
  } finally {
    starting = false;
  }
}

async function startInPage(): Promise<void> {
  if (!canRecordInPage()) return showError('no-api');
  let session: RecordingSession;
  try {
    const capture = await PageCapture.open();
    session = new RecordingSession(capture, App._newClientRef());
    capture.begin(session, { lost: () => microphoneLost(session), heldBySystem });
  } catch (error) {
    // Another app has the microphone, perhaps a call: no permission is missing.
    const isTaken = (error as Error).name === 'NotReadableError';
    return showError(isTaken ? 'start-fail' : 'mic-blocked', { detail: messageOf(error) });
  }
  begin(session);
  void warnOfLowStorage();
}

export async function startNative(): Promise<void> {
  vibrate(15);
  let capture: NativeCapture | null;
  try {
    capture = await openNative();
  } catch (error) {
    return showError('start-fail', { detail: messageOf(error) });
  }
  if (!capture) return;
  const session = new RecordingSession(capture, App._newClientRef());
  noteSession(session);
  begin(session);
}

/** What the shell doesn't know of a recording outlives the page. */
export function noteSession({ capture: { nativeId }, clientRef, owner, marks }: RecordingSession): void {
  if (nativeId) noteNative(nativeId, { clientRef, owner, marks });
}

/** So long the next recording may wait for the end of the last one. */
const ENDING_MS = 60_000;

/**
 * A shell that still saves the last recording, or records what it was to end, refuses the next one. Null when whoever
 * wanted it has signed out before it could begin.
 */
async function openNative(): Promise<NativeCapture | null> {
  const owner = recordingOwner();
  try {
    return await NativeCapture.open();
  } catch (error) {
    // Its upload may take an hour: only the recorder is waited for.
    const stray = recorderEnds() ? null : await strayLength();
    if (stray !== null) void finishStray(stray);
    const ending = recorderEnds();
    if (!ending) throw error;
    toast('上一段录音正在保存 · 稍后自动开始');
    await within(ENDING_MS, ending).catch(() => undefined);
    return isOwn(owner) ? NativeCapture.open() : null;
  }
}

function begin(session: RecordingSession): void {
  notices.clear();
  const holds = [holdReload('recording'), holdKeepAlive()];
  session.release = () => holds.forEach((release) => release());
  setCurrentRecording(session);
  App._setRecBtn(true);
  App._switchTo('transcript');
  const { microphone } = session.capture;
  void captions.start(microphone ? { microphone } : { native: true });
}

/** Done: the user is back at the list at once; the rest happens behind. */
export async function finishRecording(): Promise<void> {
  const session = currentRecording();
  if (!session) return;
  session.stopClock();
  const removePlaceholder = pending.placeholder({ nativeId: session.capture.nativeId, owner: session.owner });
  const words = lastWords(session);
  end();
  toast('已保存至本机 · 正在转写');
  try {
    await (session.capture instanceof NativeCapture
      ? sendNativeRecording(session, words)
      : sendPageRecording(session, session.capture, words));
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
  end();
  try {
    await Promise.all([noteEnding(session.capture.discard()), captions.stop()]);
  } catch (error) {
    telemetry('rec_cancel_fail', 'warn', messageOf(error));
  } finally {
    session.release();
  }
}

function end(): void {
  const focused = document.activeElement;
  setCurrentRecording(null);
  notices.clear();
  App._setRecBtn(false);
  App._switchTo('rec');
  // Also in the list, where no view changes.
  noteChange();
  // The list's own controls of a recording have gone with it.
  if (focused?.closest('.kx-recrow-actions')) focusHeading(viewElement('rec'));
}

async function lastWords(session: RecordingSession): Promise<void> {
  session.draft = captions.text();
  session.draft = await captions.stop();
}

/** While the recorder still answers the last wish, a new one waits for its turn: the last one holds. */
export async function togglePause(): Promise<void> {
  const session = currentRecording();
  if (!session || session.interrupted) return;
  session.wantsPause = session.changing ? !session.wantsPause : !session.paused;
  if (session.changing) return recordingChanged();
  session.changing = true;
  try {
    while (session.wantsPause !== session.paused && currentRecording() === session) {
      await (session.wantsPause ? pause(session) : resume(session));
    }
  } finally {
    session.changing = false;
    recordingChanged();
  }
}

async function pause(session: RecordingSession): Promise<void> {
  session.paused = true;
  session.stopClock();
  captions.pause();
  vibrate(10);
  recordingChanged();
  telemetry('rec_pause', 'info', `${session.kind} pause`);
  try {
    await session.capture.pause();
  } catch (error) {
    session.wantsPause = false;
    transitionFailed(session, 'rec_pause_fail', '暂停失败，请重试', error, () => {
      // It went on recording all the time, and so does its clock.
      session.paused = false;
      session.stoppedAt = null;
      captions.resume();
    });
  }
}

async function resume(session: RecordingSession): Promise<void> {
  session.paused = false;
  session.resumeClock();
  vibrate(10);
  recordingChanged();
  telemetry('rec_resume', 'info', `${session.kind} resume`);
  try {
    await session.capture.resume();
    if (currentRecording() === session) captions.resume();
  } catch (error) {
    session.wantsPause = true;
    transitionFailed(session, 'rec_resume_fail', '继续录音失败，请重试', error, () => {
      session.paused = true;
      session.stopClock();
    });
  }
}

function transitionFailed(session: RecordingSession, event: string, message: string, error: unknown, putBack: () => void): void {
  telemetry(event, 'warn', messageOf(error));
  if (currentRecording() !== session) return;
  putBack();
  recordingChanged();
  toast(message);
}

export function vibrate(ms: number): void {
  void injected()?.vibrate?.(ms)?.catch(() => undefined);
}
