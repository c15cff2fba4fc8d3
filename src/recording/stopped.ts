import { App, emit, showError, telemetry } from '../core';
import { holdReload, within } from '../net';
import { discardNative, latestNative, nativeNote, offlineQueue, pending } from '../pipeline';
import { injected, type NativeRecordingInfo } from '../shell';
import { tellLost } from './lost-sound';
import { isOpen, longestMergeMs, shellStatus, unlessRefused } from './native-capture';
import { nativePayload } from './native-upload';
import type { PageCapture } from './page-capture';
import type { RecordingSession } from './session';
import { messageOf } from './upload';

// From the recorder's stop to the end of the upload.

/** The disk is asked so often for the part of a recording that it keeps. */
const AGAIN_MS = 10_000;

/** `words` resolves when the last captions of this recording are in its draft. */
export async function sendPageRecording(session: RecordingSession, capture: PageCapture, words: Promise<void>): Promise<void> {
  const [{ sound, missing }] = await Promise.all([wholeSound(capture), words]);
  tellLost(missing * session.seconds());
  await App._uploadAudio(sound, session.seconds(), session);
}

/** The newest seconds may only be in this page, so that it goes on asking for the others. */
async function wholeSound(capture: PageCapture): ReturnType<PageCapture['stop']> {
  for (let told = false; ; told = true) {
    try {
      return await capture.stop();
    } catch (error) {
      if (!told) showError('unknown', { detail: messageOf(error) });
      await new Promise((resolve) => setTimeout(resolve, AGAIN_MS));
    }
  }
}

/** The recording whose end the shell has refused: it may still run, until another has begun. */
let unended: { session: RecordingSession; words: Promise<void> } | null = null;

export const unendedSession = () => unended?.session;
export const forgetUnended = () => void (unended = null);

export async function sendNativeRecording(session: RecordingSession, words: Promise<void>): Promise<void> {
  const stopping = stopShell(session.seconds(), session.capture.nativeId);
  let info: FinishedRecording;
  try {
    info = await within(longestMergeMs(session.seconds()), stopping, 'native gave no answer');
  } catch (error) {
    // On a bad line its code may not come.
    if (await sendEnded(session, words).catch(() => false)) return;
    unended = { session, words };
    // What the shell finishes later, by itself or from its notification, is sent then.
    void stopping.then((late) => sendFinished(late, session), () => undefined);
    await keepUnfinished(session);
    return refused('stop-fail', '失败', messageOf(error));
  }
  await words;
  await sendFinished(info, session);
}

/** The recorder had ended by itself, or its answer got lost. The shell keeps it like those of an ended page; false when it gives nothing yet. */
async function sendEnded(session: RecordingSession, words: Promise<void>): Promise<boolean> {
  const status = await shellStatus();
  if (isOpen(status)) return false;
  const { recoverEnded } = await import('./recovery');
  await words;
  // Without an answer it may still run: then only a finished one is taken.
  return recoverEnded(session, status?.recording === false);
}

/** Its row stays until the shell has given it, and the queue goes on asking. */
async function keepUnfinished(session: RecordingSession): Promise<void> {
  const { nativeId } = session.capture;
  if (!nativeId) return;
  const { payload, owner } = nativePayload(nativeId, session.seconds(), {}, session);
  await offlineQueue.enqueue('native', { ...payload, unfinished: true }, { owner, error: '还没有保存完' });
}

/** The seconds of what the shell records although no recording runs here; null for nothing. The one that it is just ending is none. */
export async function strayLength(): Promise<number | null> {
  if (App.recording || ending) return null;
  if (unended) return unended.session.seconds();
  const status = await shellStatus();
  return isOpen(status) ? (status?.session?.durationSec ?? 0) : null;
}

/** Ends what the shell still records although no recording runs here: its end was refused, or its page is gone. */
export async function finishStray(seconds: number): Promise<void> {
  // The notification's button may be pressed twice.
  if (ending) return;
  const stray = unended;
  // A long meeting takes minutes: nobody may believe that it is gone.
  const nativeId = stray?.session.capture.nativeId ?? latestNative() ?? '';
  const removePlaceholder = pending.placeholder({ nativeId, owner: nativeNote(nativeId)?.owner });
  // It may be a later one, whose start got no answer: sent under the name or the key of another, it would never arrive.
  const guess = injected()?.listRecoverable ? undefined : nativeId;
  try {
    const info = await within(longestMergeMs(seconds), stopShell(seconds, guess), 'native gave no answer');
    await stray?.words;
    if (unended === stray) unended = null;
    const isStray = !stray?.session.capture.nativeId || stray.session.capture.nativeId === info.id;
    await sendFinished(info, isStray ? stray?.session : undefined);
  } catch (error) {
    if (error instanceof Nameless) {
      if (unended === stray) unended = null;
      // The shell's list tells which one it was.
      return lookLater();
    }
    refused('stop-fail', '失败', messageOf(error));
  } finally {
    removePlaceholder();
    emit('offline-changed');
  }
}

/** Settles when the recorder has let go of the last recording; null when it has. */
let ending: Promise<void> | null = null;

export const recorderEnds = () => ending;

/** A long file takes its time, and until then the shell may refuse the next recording. */
export function noteEnding<Result>(work: Promise<Result>): Promise<Result> {
  const allowReload = holdReload('recorder ends');
  const settled = work.then(() => undefined, () => undefined).finally(() => {
    allowReload();
    if (ending === settled) ending = null;
  });
  ending = settled;
  return work;
}

type FinishedRecording = NativeRecordingInfo & Required<Pick<NativeRecordingInfo, 'id' | 'durationSec'>>;

export class Nameless extends Error {}

/** The shell keeps the file until it was uploaded. What its report lacks is what the page knows: the length and the id. */
export async function stopShell(seconds: number, nativeId?: string): Promise<FinishedRecording> {
  const stopping = Promise.resolve(injected()?.stopRecording?.());
  // An answer that never comes holds up neither the next recording nor what is left of this one.
  void noteEnding(within(longestMergeMs(seconds), stopping));
  const info = unlessRefused(await stopping);
  if (!info || Object.keys(info).length === 0) throw new Error('native returned empty info');
  const id = info.id || nativeId;
  if (!id) throw new Nameless('native returned no id');
  return { ...info, id: String(id), durationSec: info.durationSec ?? seconds };
}

/** Both the recorder and the clock here must say that there is nothing: a wrong report must not cost a meeting. */
const MISTAP_SEC = 2;

async function sendFinished(info: FinishedRecording, session?: RecordingSession): Promise<void> {
  if (unended?.session === session) unended = null;
  // What wasn't measured speaks against nothing.
  const { id, durationSec, sizeBytes = Infinity, peakAbs = Infinity } = info;
  if (sizeBytes < 4000 || durationSec < 0.8) {
    // It would stay in the list as a failure that no retry mends.
    if (session && session.seconds() < MISTAP_SEC) await discardNative(id);
    return refused('too-short', '录音太短', `时长=${durationSec.toFixed(2)}s  大小=${sizeBytes}B`);
  }
  if (info.isSilent || peakAbs < 500) return refused('silent', '没收到声音');
  await App._uploadNative(id, durationSec, info, session);
}

const lookLater = () => void import('./recovery').then(({ recoverLater }) => recoverLater());

/** The shell keeps such a recording; it is only not sent. One that it didn't give may be had a little later. */
function refused(kind: 'stop-fail' | 'too-short' | 'silent', reason: string, detail?: string): void {
  if (kind === 'stop-fail') lookLater();
  telemetry('stop_without_upload', 'warn', reason);
  showError(kind, { detail });
}
