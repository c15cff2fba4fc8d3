import { within } from '../net';
import { injected, type NativeRecordingStatus } from '../shell';
import { App } from '../core';
import type { Capture } from './capture';

export function canRecordNatively(): boolean {
  const shell = injected();
  return Boolean((shell?.isAndroid || shell?.isIOS) && shell.startRecording);
}

/** How long the shell may take to make one file of a recording. */
export const longestMergeMs = (seconds = 0) => Math.max(90_000, Math.round(seconds * 300));

/** The shell has only to tell its recorder. */
const ANSWER_MS = 10_000;
/** The first time, the system asks the user for the microphone. */
const START_MS = 30_000;

/** What the shell records, for this page or an ended one; nothing when it doesn't tell. */
export function shellStatus(): Promise<NativeRecordingStatus | undefined> {
  return within(ANSWER_MS, Promise.resolve(injected()?.getRecordingStatus?.())).catch(() => undefined);
}

export const shellRecords = async () => (await shellStatus())?.recording === true;

/** Records through the shell, which goes on when the page sleeps or dies. */
export class NativeCapture implements Capture {
  readonly microphone = null;

  private constructor(readonly nativeId: string) {}

  static async open(): Promise<NativeCapture> {
    const shell = injected();
    const starting = Promise.resolve(shell?.startRecording?.());
    try {
      const started = await within(START_MS, starting, 'native start gave no answer');
      if (!started) throw new Error('native start gave no result');
      return new NativeCapture(String(started.id ?? ''));
    } catch (error) {
      // The user was told that nothing is recorded.
      void starting.then((late) => late && !App.recording && shell?.cancelRecording?.()).catch(() => undefined);
      throw error;
    }
  }

  level(): number | null {
    return injected()?.getCurrentLevel?.()?.peak ?? null;
  }

  async pause(): Promise<void> {
    await this.ask('pauseRecording', 'pause capability unavailable');
  }

  async resume(): Promise<void> {
    await this.ask('resumeRecording', 'resume capability unavailable');
  }

  private async ask(operation: 'pauseRecording' | 'resumeRecording', missing: string): Promise<void> {
    const shell = injected();
    if (!shell?.[operation]) throw new Error(missing);
    // Without an answer it counts as paused: the user sees that and can go on. The other way round words would be lost.
    const silence = new Promise<{ ok: boolean }>((resolve) => setTimeout(resolve, ANSWER_MS, { ok: operation === 'pauseRecording' }));
    const answer = await Promise.race([shell[operation](), silence]);
    if (answer?.ok === false) throw new Error('native returned ok=false');
  }

  async discard(): Promise<void> {
    const shell = injected();
    await within(ANSWER_MS, Promise.resolve(shell?.cancelRecording ? shell.cancelRecording() : shell?.stopRecording?.()));
  }
}
