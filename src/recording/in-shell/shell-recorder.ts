import { App } from '../../core';
import { asText, holdReload, inForm, within } from '../../net';
import { listedRecordings, nativeNote } from '../../pipeline';
import { injected, type NativeRecordingInfo, type NativeRecordingStatus } from '../../shell';
import type { RecordingSession } from '../session';

/** The page's own knowledge of the shell's recorder, beside the shell's status. The shell has only one recorder. */
export const shellRecorder: {
  /** A start has been requested: the recorder may be running already. */
  isOpening: boolean;
  /** Settles when the last recording has been saved; until then the shell may refuse the next one. */
  ending: Promise<void> | null;
  /** The recording whose end the shell has refused. It may still run, until the next one has started. */
  unended: RecordingSession | null;
} = { isOpening: false, ending: null, unended: null };

/** The recorder is running for this page, or still saving. */
export const isRecorderBusy = () => App.recording || shellRecorder.isOpening || shellRecorder.ending !== null;

/** The limit for commands that the shell answers at once. */
export const ANSWER_MS = 10_000;

/** The limit for merging a recording into one file. */
export const longestMergeMs = (seconds = 0) => Math.max(90_000, Math.round(seconds * 300));

/** Throws when the answer is a refusal: the shell either rejects or answers `ok: false`. */
export function unlessRefused<Answer>(answer: Answer): Answer {
  if ((answer as { ok?: boolean } | undefined)?.ok === false) throw new Error('native returned ok=false');
  return answer;
}

/** The shell's report of a finished recording. Throws when it is a refusal. */
export const reportOf = (info: NativeRecordingInfo): NativeRecordingInfo =>
  inForm(unlessRefused(info), { numbers: ['durationSec', 'sizeBytes', 'peakAbs'] });

/** The recorder's status, for this page's recording or an ended page's; undefined without an answer. */
export async function shellStatus(): Promise<NativeRecordingStatus | undefined> {
  const status = await within(ANSWER_MS, injected.ask('getRecordingStatus')).catch(() => undefined);
  inForm(status?.session ?? {}, { numbers: ['durationSec'] });
  return status;
}

/** Some shells report no active recording while one is paused. */
export const isRecorderOpen = (status?: NativeRecordingStatus) => Boolean(status?.recording || status?.paused);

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

async function readyIds(): Promise<string[] | undefined> {
  const items = await listedRecordings().catch(() => undefined);
  return items?.filter(({ state }) => state === 'ready').map(({ id }) => id);
}

/**
 * Ends the running recording, whose file the shell keeps until the upload. The page fills in a length or id that is missing
 * in the shell's report. An unknown id stays "": under a wrong one, the recording would never be uploaded. Rejects when the
 * shell has answered so late that it has ended the next recording.
 */
export async function stopShell(seconds: number, nativeId = ''): Promise<FinishedRecording> {
  const readyBefore = readyIds();
  const stopping = injected.ask('stopRecording');
  // Limited, for a missing answer must not hold up the next recording.
  void noteEnding(within(longestMergeMs(seconds), stopping));
  const info = reportOf((await stopping) ?? {});
  if (Object.keys(info).length === 0) throw new Error('native returned empty info');
  const reported = asText(info.id);
  if (reported && nativeId && reported !== nativeId && nativeNote(reported)) throw new Error('native ended another recording');
  // The shell may have gone on under another id than at the start.
  const id = reported || (await newReadyId(readyBefore)) || nativeId;
  return { ...info, id, durationSec: info.durationSec ?? seconds };
}

/** The id of the recording that has become ready since; "" when that is unknown. */
async function newReadyId(readyBefore: ReturnType<typeof readyIds>): Promise<string> {
  const [before, now] = [await readyBefore, await readyIds()];
  return (before && now?.find((id) => !before.includes(id))) ?? '';
}
