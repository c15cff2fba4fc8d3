import { App } from '../../core';
import { asText, within } from '../../net';
import { discardNative, nativeNote, recoverableRecordings } from '../../pipeline';
import { injected, type RecoverableSession } from '../../shell';
import type { Capture } from '../capture';
import { reportedState } from '../recorder-state';
import { ANSWER_MS, isRecorderOpen, noteEnding, shellRecorder, shellStatus, unlessRefused } from './shell-recorder';

export const canRecordNatively = (): boolean =>
  (injected.has('isAndroid') || injected.has('isIOS')) && injected.has('startRecording');

/** On first use, the start waits for the system's microphone prompt. */
const START_MS = 30_000;

/** Counts the starts: a late answer to an earlier one must not cancel the present recording. */
let starts = 0;

/**
 * The id of a running recording that has no note yet; "" for none. Some shells also list old, interrupted ones as running:
 * those have a note or, from an earlier version, an earlier start.
 */
export const newestRunning = (listed: RecoverableSession[]): string =>
  listed
    .filter(({ id, state }) => state === 'recording' && !nativeNote(id))
    .sort((one, other) => (other.startedAt ?? 0) - (one.startedAt ?? 0))[0]?.id ?? '';

/** Records through the shell, which continues when the page is suspended or killed. */
export class NativeCapture implements Capture {
  readonly microphone = null;
  private seemsEnded = false;

  constructor(readonly nativeId: string) {}

  static async open(): Promise<NativeCapture> {
    const begun = injected.ask('startRecording').then(unlessRefused);
    const askedAt = performance.now();
    const own = ++starts;
    shellRecorder.isOpening = true;
    try {
      const started = await within(START_MS, begun, 'native start gave no answer');
      if (!started) throw new Error('native start gave no result');
      return new NativeCapture(asText(started.id));
    } catch (error) {
      // The recording may have started although its answer was lost: one no older than the request is this one.
      const status = await shellStatus();
      const sinceAsked = (performance.now() - askedAt) / 1000 + 1;
      if (isRecorderOpen(status) && (status?.session?.durationSec ?? Infinity) < sinceAsked) {
        return new NativeCapture(newestRunning(await recoverableRecordings()));
      }
      // The user is told that the start has failed: a recording that starts later is cancelled, but not one that goes on.
      const isUnwanted = () => own === starts && !App.recording;
      void begun.then((late) => late && isUnwanted() && noteEnding(injected.ask('cancelRecording'))).catch(() => undefined);
      throw error;
    } finally {
      shellRecorder.isOpening = false;
    }
  }

  level(): number | null {
    return injected.now('getCurrentLevel')?.peak ?? null;
  }

  canReport(): boolean {
    return injected.has('getRecordingStatus');
  }

  async report(): ReturnType<Capture['report']> {
    const status = await shellStatus();
    if (!status) return undefined;
    const isUnclear = status.paused === undefined;
    const listed = isUnclear ? (await recoverableRecordings()).find(({ id }) => id === this.nativeId) : undefined;
    const state = reportedState(status, listed?.state);
    // Right after the start some shells report "not recording" once.
    const isSure = state !== 'ended' || this.seemsEnded;
    this.seemsEnded = state === 'ended';
    return state && isSure ? { state, seconds: status.session?.durationSec } : undefined;
  }

  async pause(): Promise<void> {
    await this.command('pauseRecording', 'pause capability unavailable');
  }

  async resume(): Promise<void> {
    await this.command('resumeRecording', 'resume capability unavailable');
  }

  private async command(operation: 'pauseRecording' | 'resumeRecording', missing: string): Promise<void> {
    if (!injected.has(operation)) throw new Error(missing);
    // Without an answer the recorder counts as paused, until its next report. Counting it as recording could lose speech.
    const noAnswer = new Promise<{ ok: boolean }>((resolve) => {
      setTimeout(resolve, ANSWER_MS, { ok: operation === 'pauseRecording' });
    });
    unlessRefused(await Promise.race([injected.ask(operation), noAnswer]));
  }

  async discard(): Promise<void> {
    const ending = injected.ask(injected.has('cancelRecording') ? 'cancelRecording' : 'stopRecording');
    unlessRefused(await within<unknown>(ANSWER_MS, ending));
    // A shell that can only end it still has the sound: the next start would upload it.
    if (this.nativeId) await discardNative(this.nativeId);
  }
}
