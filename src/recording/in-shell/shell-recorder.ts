import { App } from '../../core';
import { holdReload, within } from '../../net';
import { listedRecordings, nativeNote } from '../../pipeline';
import { injected, type NativeRecordingInfo, type NativeRecordingStatus } from '../../shell';
import type { RecordingSession } from '../session';

/** What the page knows of the shell's one recorder, besides what that says itself. */
export const shellRecorder: {
  /** It may already record what it was asked to begin. */
  isOpening: boolean;
  /** Settles when it has let go of the last recording; until then it may refuse the next one. */
  ending: Promise<void> | null;
  /** The recording whose end it has refused: it may still run, until another has begun. */
  unended: RecordingSession | null;
} = { isOpening: false, ending: null, unended: null };

/** What it records now is the page's own, or is just being saved. */
export const isRecorderBusy = () => App.recording || shellRecorder.isOpening || shellRecorder.ending !== null;

/** The shell has only to tell its recorder. */
export const ANSWER_MS = 10_000;

/** How long it may take to make one file of a recording. */
export const longestMergeMs = (seconds = 0) => Math.max(90_000, Math.round(seconds * 300));

/** The shell refuses in two ways: it rejects, or its answer says so. */
export function unlessRefused<Answer>(answer: Answer): Answer {
  if ((answer as { ok?: boolean } | undefined)?.ok === false) throw new Error('native returned ok=false');
  return answer;
}

/** What it records, for this page or an ended one; nothing when it doesn't tell. */
export function shellStatus(): Promise<NativeRecordingStatus | undefined> {
  return within(ANSWER_MS, Promise.resolve(injected()?.getRecordingStatus?.())).catch(() => undefined);
}

/** Some shells call a paused recording none. */
export const isOpen = (status?: NativeRecordingStatus) => Boolean(status?.recording || status?.paused);

export const shellRecords = async () => isOpen(await shellStatus());

export function noteEnding<Result>(work: Promise<Result>): Promise<Result> {
  const allowReload = holdReload('recorder ends');
  const settled = work.then(() => undefined, () => undefined).finally(() => {
    allowReload();
    if (shellRecorder.ending === settled) shellRecorder.ending = null;
  });
  shellRecorder.ending = settled;
  return work;
}

export type FinishedRecording = NativeRecordingInfo & Required<Pick<NativeRecordingInfo, 'id' | 'durationSec'>>;

const readyIds = () => listedRecordings().then((items) => items.filter(({ state }) => state === 'ready').map(({ id }) => id), () => undefined);

/**
 * Ends what it records. It keeps the file until that was uploaded. What its report lacks is what the page knows: the
 * length and the id, which is "" when nobody can tell it: taken for another one, it would never arrive. Rejects when the
 * shell has obeyed so late that it has ended a later recording than the one meant.
 */
export async function stopShell(seconds: number, nativeId?: string): Promise<FinishedRecording> {
  const readyBefore = nativeId ? undefined : readyIds();
  const stopping = Promise.resolve(injected()?.stopRecording?.());
  // An answer that never comes holds up neither the next recording nor what is left of this one.
  void noteEnding(within(longestMergeMs(seconds), stopping));
  const info = unlessRefused(await stopping);
  if (!info || Object.keys(info).length === 0) throw new Error('native returned empty info');
  if (info.id && nativeId && info.id !== nativeId && nativeNote(info.id)) throw new Error('native ended another recording');
  const id = info.id || nativeId || (await idOfNew(readyBefore));
  return { ...info, id: String(id), durationSec: info.durationSec ?? seconds };
}

/** The file that its list didn't have before. */
async function idOfNew(readyBefore: ReturnType<typeof readyIds> | undefined): Promise<string> {
  const [before, now] = [await readyBefore, await readyIds()];
  return (before && now?.find((id) => !before.includes(id))) ?? '';
}
