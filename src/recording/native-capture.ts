import { injected, type NativeRecordingInfo, type NativeRecordingStatus } from '../shell';
import type { Capture } from './capture';

export function canRecordNatively(): boolean {
  const shell = injected();
  return Boolean((shell?.isAndroid || shell?.isIOS) && shell.startRecording);
}

/** How long the shell may take to make one file of a recording. */
export const longestMergeMs = (seconds = 0) => Math.max(90_000, Math.round(seconds * 300));

/** The shell has only to tell its recorder. */
const ANSWER_MS = 10_000;

/** Records through the shell, which goes on when the page sleeps or dies. */
export class NativeCapture implements Capture {
  readonly microphone = null;

  private constructor(readonly nativeId: string) {}

  static async open(): Promise<NativeCapture> {
    const started = await injected()?.startRecording?.();
    if (!started) throw new Error('native start gave no result');
    return new NativeCapture(String(started.id ?? ''));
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

  /** Ends the recording; the shell keeps the file until it was uploaded. */
  async stop(): Promise<NativeRecordingInfo> {
    const info = await injected()?.stopRecording?.();
    if (!info || Object.keys(info).length === 0) throw new Error('native returned empty info');
    return info;
  }

  async status(): Promise<NativeRecordingStatus | undefined> {
    return injected()?.getRecordingStatus?.();
  }

  async discard(): Promise<void> {
    const shell = injected();
    await (shell?.cancelRecording ? shell.cancelRecording() : shell?.stopRecording?.());
  }
}
