import { within } from '../../net';
import { nativeNote, recoverableRecordings } from '../../pipeline';
import { injected } from '../../shell';
import type { Capture } from '../capture';
import { wordOf } from '../recorder-state';
import { ANSWER_MS, isOpen, noteEnding, shellRecorder, shellStatus, unlessRefused } from './shell-recorder';

export function canRecordNatively(): boolean {
  const shell = injected();
  return Boolean((shell?.isAndroid || shell?.isIOS) && shell.startRecording);
}

/** The first time, the system asks the user for the microphone. */
const START_MS = 30_000;

/** It has one recorder: once another start was asked for, a late answer to an earlier one ends nothing. */
let starts = 0;

/** Some shells also call one that was interrupted long ago a running one: this page has a note of it. */
async function runningId(): Promise<string> {
  return (await recoverableRecordings()).find(({ id, state }) => state === 'recording' && !nativeNote(id))?.id ?? '';
}

/** Records through the shell, which goes on when the page sleeps or dies. */
export class NativeCapture implements Capture {
  readonly microphone = null;
  private seemsEnded = false;

  private constructor(readonly nativeId: string) {}

  static async open(): Promise<NativeCapture> {
    const shell = injected();
    const begun = Promise.resolve(shell?.startRecording?.()).then(unlessRefused);
    const askedAt = performance.now();
    const own = ++starts;
    shellRecorder.isOpening = true;
    try {
      const started = await within(START_MS, begun, 'native start gave no answer');
      if (!started) throw new Error('native start gave no result');
      return new NativeCapture(String(started.id ?? ''));
    } catch (error) {
      // Only the answer may have got lost: what is no older than the question is this very recording.
      const status = await shellStatus();
      const sinceAsked = (performance.now() - askedAt) / 1000 + 1;
      if (isOpen(status) && (status?.session?.durationSec ?? Infinity) < sinceAsked) return new NativeCapture(await runningId());
      // The user was told that nothing is recorded.
      void begun.then((late) => late && own === starts && noteEnding(Promise.resolve(shell?.cancelRecording?.()))).catch(() => undefined);
      throw error;
    } finally {
      shellRecorder.isOpening = false;
    }
  }

  level(): number | null {
    return injected()?.getCurrentLevel?.()?.peak ?? null;
  }

  canTell(): boolean {
    return Boolean(injected()?.getRecordingStatus);
  }

  async ask(): ReturnType<Capture['ask']> {
    const status = await shellStatus();
    if (!status) return undefined;
    const listed = status.paused === undefined ? (await recoverableRecordings()).find(({ id }) => id === this.nativeId) : undefined;
    const word = wordOf(status, listed?.state);
    // A recorder that has only just begun may not know it yet.
    const isSure = word !== 'ended' || this.seemsEnded;
    this.seemsEnded = word === 'ended';
    return word && isSure ? { word, seconds: status.session?.durationSec } : undefined;
  }

  async pause(): Promise<void> {
    await this.command('pauseRecording', 'pause capability unavailable');
  }

  async resume(): Promise<void> {
    await this.command('resumeRecording', 'resume capability unavailable');
  }

  private async command(operation: 'pauseRecording' | 'resumeRecording', missing: string): Promise<void> {
    const shell = injected();
    if (!shell?.[operation]) throw new Error(missing);
    // Without an answer it counts as paused until the recorder itself says more: the user can go on. The other way round
    // words would be lost.
    const silence = new Promise<{ ok: boolean }>((resolve) => setTimeout(resolve, ANSWER_MS, { ok: operation === 'pauseRecording' }));
    unlessRefused(await Promise.race([shell[operation](), silence]));
  }

  async discard(): Promise<void> {
    const shell = injected();
    unlessRefused(await within(ANSWER_MS, Promise.resolve<unknown>(shell?.cancelRecording ? shell.cancelRecording() : shell?.stopRecording?.())));
  }
}
