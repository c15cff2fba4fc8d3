import { keptOf, recordingOwner, type Kept, type RecordersCopy } from '../pipeline';
import { Follower } from './follower';
import type { PageCapture } from './in-page/page-capture';
import type { NativeCapture } from './in-shell/native-capture';

/** The shortest time between two marks. */
const MARK_GAP_SEC = 2;
/** The recorder may measure in whole seconds. */
const TOLERANCE_SEC = 1.5;

/**
 * One recording, from its start until its upload has ended. Everything that belongs to it lives here, so that a
 * recording started meanwhile never reads or changes it.
 */
export class RecordingSession {
  /**
   * When it began, moved forward by every pause: the clock is "now minus this". Both are times since the page was
   * opened; the phone's own clock may be set anew in the middle of a meeting.
   */
  private startedAt = performance.now();
  /** When the clock was stopped: by a pause, a lost microphone or the end of the recording. */
  private stoppedAt: number | null = null;
  /** The recorder's last number of seconds, and the clock's when it was asked. */
  private measured = 0;
  private lookedAt = 0;
  /** What the recorder does, and what the user wants of it. */
  readonly recorder: Follower;
  /** The page's own; the shell keeps what it records. */
  copy?: RecordersCopy;
  /** Lets go of what kept the app alive for this recording. */
  release: () => void = () => undefined;
  /** Seconds into the recording that the user marked. */
  readonly marks: number[] = [];
  /** The live captions, sent along as a first transcript. */
  draft = '';
  /** Resolves when the last captions are in the draft. */
  words = Promise.resolve();
  /** What was spoken, as far as a language detection has found out. */
  language = 'zh';

  constructor(
    readonly capture: PageCapture | NativeCapture,
    /** The service answers a second upload under the same key with the record that it already has. */
    readonly clientRef: string,
    /** Whose recording it is, whoever is signed in when it ends. */
    readonly owner = recordingOwner(),
  ) {
    this.recorder = new Follower(capture, () => this.seconds());
  }

  get kind(): 'native' | 'web' {
    return this.capture.microphone ? 'web' : 'native';
  }

  seconds(): number {
    return Math.max(0, ((this.stoppedAt ?? performance.now()) - this.startedAt) / 1000);
  }

  /** How much of it the next start would find. */
  get kept(): Kept {
    return keptOf(this.seconds(), this.copy?.savedSec());
  }

  get isRunning(): boolean {
    return this.stoppedAt === null;
  }

  /** The system has taken the page's microphone away for a while, perhaps for a call: nothing is heard. */
  get isHeld(): boolean {
    return this.recorder.state === 'recording' && Boolean(this.capture.microphone?.getAudioTracks()[0]?.muted);
  }

  stopClock(): void {
    this.stoppedAt ??= performance.now();
  }

  /** Lets the clock go on where it stood. */
  resumeClock(): void {
    if (this.stoppedAt !== null) this.startedAt += performance.now() - this.stoppedAt;
    this.stoppedAt = null;
  }

  /** Lets it go on as if it had never stood. */
  keepClock(): void {
    this.stoppedAt = null;
  }

  /**
   * Takes over a length that the recorder itself has measured, at some time since the clock stood at `askedAt`. Some count
   * in steps of many seconds: a number is only known to be newer than the look before.
   */
  correctClock(seconds: number, askedAt = this.seconds()): void {
    const { measured, lookedAt } = this;
    this.measured = seconds;
    this.lookedAt = askedAt;
    if (seconds === measured || (seconds > lookedAt - TOLERANCE_SEC && seconds < this.seconds() + TOLERANCE_SEC)) return;
    this.startedAt = (this.stoppedAt ?? performance.now()) - seconds * 1000;
    this.lookedAt = seconds;
  }

  /** Marks the present moment; null when the last mark is only just past. */
  mark(): number | null {
    const second = Math.round(this.seconds());
    const last = this.marks.at(-1);
    if (last !== undefined && Math.abs(second - last) < MARK_GAP_SEC) return null;
    this.marks.push(second);
    return second;
  }
}
