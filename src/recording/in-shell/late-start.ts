import { App, classifyError, kxConfirmDialog, toast } from '../../core';
import { userSignal } from '../../net';
import { follow, isOwn, listAll, recordingOwner } from '../../pipeline';
import { setIdleLabel } from '../record-row';
import { openNative } from '../recording';
import type { RecordingSession } from '../session';
import { whenTalkEnds } from '../talks';
import { shellRecorder } from './shell-recorder';
import { endStray, resume, strayRecording } from './stray';

// While the shell is saving the last recording, or hasn't ended it, it refuses a new one. The new recording then starts
// as soon as the shell is free.

/**
 * Starts a recording that the shell has refused with `error`. A recording that still runs for an ended page goes on instead:
 * ending it would take minutes, in which nothing is recorded. Null when the user has signed out or given up before.
 */
export async function startLate(error: unknown): Promise<RecordingSession | null> {
  const owner = recordingOwner();
  for (let hasEnded = false; ; hasEnded = true) {
    const stray = await strayRecording();
    if (stray && stray !== shellRecorder.unended && isOwn(stray.owner)) {
      resume(stray);
      toast('上一段录音还在进行 · 已接着录');
      return stray;
    }
    // Not awaited: the upload of the old recording may take an hour, and only its end matters here.
    if (stray && !hasEnded) void endStray(stray);
    // Only the user can give the permission.
    if (classifyError(error) === 'mic-blocked') throw error;
    const { ending } = shellRecorder;
    if (!ending && !(await isSavingOld())) throw error;
    if (!(await isStillWantedAfter(ending ?? whenOldIsSaved())) || !isOwn(owner)) return null;
    // A talk has lasted longer: by now, nobody expects a recording to begin.
    if (!ending && performance.now() > LONGEST_OLD_ENDING_MS + 2 * LIST_AGAIN_MS) throw error;
    try {
      return await openNative();
    } catch (refusal) {
      error = refusal;
    }
  }
}

/** From the page's start. A shell that was killed while saving a recording may list it as being saved for good. */
const LONGEST_OLD_ENDING_MS = 300_000;
const LIST_AGAIN_MS = 2000;

/** The shell may still be saving a recording for an ended page: only its list tells that. */
const isSavingOld = async () =>
  performance.now() < LONGEST_OLD_ENDING_MS && (await listAll().catch(() => undefined))?.some(({ state }) => state === 'finalizing');

/** Not noted as the recorder's ending: the recovery, which may have to finish that recording, would wait too. */
const whenOldIsSaved = () =>
  follow(async () => ((await isSavingOld()) ? 'wait' : 'saved'), { signal: userSignal(), pauseMs: () => LIST_AGAIN_MS, until: Infinity });

/** Cancels the waiting start; null for none. */
let giveUp: (() => void) | null = null;

async function isStillWantedAfter(ending: Promise<unknown>): Promise<boolean> {
  const restoreLabel = setIdleLabel('上一段录音正在保存 · 稍后自动开始');
  const isWanted = await new Promise<boolean>((resolve) => {
    giveUp = () => resolve(false);
    void ending.then(whenTalkEnds).then(() => resolve(true));
  });
  giveUp = null;
  restoreLabel();
  return isWanted;
}

/** Asks before a second tap cancels the waiting start: an impatient tap must not cost the meeting. */
export function askToGiveUp(): void {
  if (!giveUp) return;
  kxConfirmDialog({
    title: '取消这次录音？',
    body: '上一段录音保存好后，新的录音会自动开始。',
    okLabel: '不录了',
    cancelLabel: '继续等待',
    onOk: () => {
      if (giveUp) giveUp();
      else if (App.recording) toast('录音已经开始');
    },
  });
}
