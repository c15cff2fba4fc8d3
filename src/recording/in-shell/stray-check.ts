import { $, App, emit, fmtDur, showError, toast } from '../../core';
import { noteUnasked } from '../../core/ui/double-tap';
import { loadTokens, within } from '../../net';
import { isOwn, isOwnerless, nativeNote, noteNative, recordingOwner, UNKNOWN, uploadQueue } from '../../pipeline';
import { beginNative } from '../recording';
import type { RecordingSession } from '../session';
import { nativePayload } from './native-upload';
import { recordedSeconds } from './recorded-seconds';
import { isRecorderBusy, shellRecorder } from './shell-recorder';
import { originOf, recoverLater } from './stopped';
import { endStray, resume, stopStray, strayRecording } from './stray';

const RECHECK_MS = 15_000;

/** The shell may still be recording for an ended page. The user decides whether that recording goes on. */
async function checkForStray(): Promise<void> {
  const isOver = isRecorderBusy() || (await recordedSeconds()) === null;
  const stray = isOver ? null : await strayRecording();
  if (stray === null) return;
  // Another card may replace this one before the user has decided: check again later.
  checkLater();
  if (!stray || !loadTokens().access) return;
  const isForUser = isOwn(stray.owner) || stray.owner === UNKNOWN;
  // The user has ended it already, or another user is signed in.
  if (stray === shellRecorder.unended || !isForUser) return void endStray(stray);
  if (!$('#kxRecErr')) ask(stray);
}

/** Removes the card that asks about the stray recording. */
let dropCard = () => {};

function ask(stray: RecordingSession): void {
  const seconds = Math.floor(stray.seconds());
  const length = seconds ? fmtDur(seconds) : '?';
  const claim = stray.owner === UNKNOWN ? '，完成后存到你的账号' : '';
  dropCard = showError('stale', {
    subOverride: `系统检测到后台还有一段录音在跑（${length}）。选"继续录音"会接着录${claim}；关闭会停掉它，原音留在本机录音库。`,
    // A meeting may still be running.
    dismissible: false,
    onPrimary: () => void goOn(stray),
    onClose() {
      // The card doesn't apply to a recording that has started since.
      if (isRecorderBusy()) return;
      toast('正在停止录音 · 原音会留在录音库里', 8000);
      leaveStray(stray).catch(checkLater);
    },
  });
  // A tap that was meant for the list would end the recording of a meeting.
  noteUnasked($('#kxRecErr')!);
}

/** A slow answer must not keep the user waiting: the session itself notices later when its recorder has ended. */
const ANSWER_MS = 1000;

async function goOn(stray: RecordingSession): Promise<void> {
  const seconds = await within(ANSWER_MS, recordedSeconds()).catch(() => undefined);
  if (!isRecorderBusy()) {
    if (seconds === null) {
      recoverLater();
      return toast('这段录音已经停止，正在保存 · 会议还在进行请重新开始录音', 8000);
    }
    if (stray.owner === UNKNOWN) stray.owner = recordingOwner();
    // While the user was deciding, the recorder may have stood still.
    if (seconds) stray.setClock(seconds);
    beginNative(stray);
    resume(stray);
  }
  if (App.recording) App._switchTo('transcript');
}

/**
 * For a button of the shell's notification: makes the stray recording this page's, and returns true when the action can be
 * carried out on it. "finish" is carried out here.
 */
export async function takeOverFor(action: string): Promise<boolean> {
  const stray = await strayRecording();
  const mayTake = stray && stray !== shellRecorder.unended && isOwn(stray.owner);
  if (!stray || !(mayTake || action === 'finish')) return false;
  dropCard();
  if (action === 'finish') {
    void endStray(stray);
    return false;
  }
  beginNative(stray);
  // It may be paused.
  await stray.recorder.check();
  return true;
}

/** Ends a stray recording that the user doesn't want. The sound stays on the device, and only the user can upload it. */
export async function leaveStray(stray: RecordingSession): Promise<void> {
  const { clientRef, owner, capture: { nativeId } } = stray;
  // Noted first: saving may take the shell minutes, and a page that starts meanwhile would upload the recording.
  if (nativeId && owner !== UNKNOWN) noteNative(nativeId, { clientRef, owner, ...nativeNote(nativeId), isLeft: true });
  const info = await stopStray(stray);
  if (!info.id || (owner === UNKNOWN && isOwnerless(info.id))) return emit('unsent-changed');
  await keepUnsent(nativePayload(info.id, info.durationSec, info, originOf(info.id, stray)));
}

/** Queues a recording that only the user can upload. */
export const keepUnsent = ({ payload, owner }: ReturnType<typeof nativePayload>, unfinished?: boolean) =>
  uploadQueue.enqueue('native', { ...payload, unfinished }, { owner, error: '没有上传', stopped: 'stopped' });

let nextCheck = 0;

/** Schedules one check; further calls don't postpone it. */
export function checkLater(): void {
  nextCheck ||= window.setTimeout(() => {
    nextCheck = 0;
    void checkForStray();
  }, RECHECK_MS);
}

export function installStrayCheck(): void {
  setTimeout(() => void checkForStray(), 1200);
}
