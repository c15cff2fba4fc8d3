import { holdReload } from '../net';
import { keptOf, recordingOwner, type Kept, type RecordersCopy } from '../pipeline';
import { holdKeepAlive, type KeepAliveNotice } from '../shell/keep-alive';
import { Follower } from './follower';
import type { PageCapture } from './in-page/page-capture';
import type { NativeCapture } from './in-shell/native-capture';

/** The shortest time between two marks. */
const MARK_GAP_SEC = 2;
/** Some recorders measure in whole seconds. */
const TOLERANCE_SEC = 1.5;

/**
 * One recording, from its start until its upload has ended. All of its state lives here, out of reach of the next
 * recording, which may start during the upload.
 */
export class RecordingSession {
  /**
   * The start, moved forward by each pause: the clock shows "now minus this". Times come from `performance.now()`, for
   * the phone's clock may be changed during a meeting.
   */
  private startedAt = performance.now();
  /** When the clock was stopped: by a pause, a lost microphone or the end of the recording. */
  private stoppedAt: number | null = null;
  /** The last length that the recorder has reported, and the clock's reading when it was asked. */
  private measured = 0;
  private lookedAt = 0;
  /** The recorder's state, and the user's requests to it. */
  readonly recorder: Follower;
  /** The page's copy of the sound on disk; absent when the shell records. */
  copy?: RecordersCopy;
  /** Ends the holds that keep the app alive for this recording. */
  release: () => void = () => undefined;
  /** The text of the live captions, uploaded as a first transcript. */
  liveText = '';
  /** Resolves when `liveText` is complete. */
  captionsEnded = Promise.resolve();
  /** The spoken language, where it was detected. */
  language = 'zh';

  constructor(
    readonly capture: PageCapture | NativeCapture,
    /** The upload key: the service answers a second upload under it with the record of the first. */
    readonly clientRef: string,
    /** The user at the start: another one may be signed in at the end. */
    public owner = recordingOwner(),
    /** The moments that the user has marked, in seconds. */
    readonly marks: number[] = [],
  ) {
    this.recorder = new Follower(capture, () => this.seconds());
  }

  get kind(): 'native' | 'web' {
    return this.capture.microphone ? 'web' : 'native';
  }

  /** Keeps the app alive until `release`. `notice` replaces the shell's notification of a running recording. */
  hold(notice?: KeepAliveNotice): void {
    const releaseLast = this.release;
    const holds = [holdReload('recording'), holdKeepAlive(notice)];
    this.release = () => holds.forEach((release) => release());
    releaseLast();
  }

  seconds(): number {
    return Math.max(0, ((this.stoppedAt ?? performance.now()) - this.startedAt) / 1000);
  }

  /** How much of the sound would survive the end of the app. */
  get kept(): Kept {
    return keptOf(this.seconds(), this.copy?.savedSec());
  }

  get isRunning(): boolean {
    return this.stoppedAt === null;
  }

  /** The system has muted the page's microphone, perhaps for a call. */
  get isHeld(): boolean {
    return this.recorder.state === 'recording' && Boolean(this.capture.microphone?.getAudioTracks()[0]?.muted);
  }

  stopClock(): void {
    this.stoppedAt ??= performance.now();
  }

  /** Continues the clock where it was stopped: the pause doesn't count. */
  resumeClock(): void {
    if (this.stoppedAt !== null) this.startedAt += performance.now() - this.stoppedAt;
    this.stoppedAt = null;
  }

  /** Continues the clock as if it had never been stopped. */
  keepClock(): void {
    this.stoppedAt = null;
  }

  /**
   * Corrects the clock by the recorder's own length, measured since the clock showed `askedAt`. Some recorders count in
   * steps of many seconds: a new number only tells that it was reached after the question before.
   */
  correctClock(seconds: number, askedAt = this.seconds()): void {
    const { measured, lookedAt } = this;
    this.measured = seconds;
    this.lookedAt = askedAt;
    if (seconds === measured || (seconds > lookedAt - TOLERANCE_SEC && seconds < this.seconds() + TOLERANCE_SEC)) return;
    this.setClock(seconds);
  }

  /** Sets the clock to the length that the recorder reports at this moment. */
  setClock(seconds: number): void {
    this.startedAt = (this.stoppedAt ?? performance.now()) - seconds * 1000;
    this.measured = this.lookedAt = seconds;
  }

  /** Marks the present moment, and returns it; null right after another mark. */
  mark(): number | null {
    const second = Math.round(this.seconds());
    const last = this.marks.at(-1);
    if (last !== undefined && Math.abs(second - last) < MARK_GAP_SEC) return null;
    this.marks.push(second);
    return second;
  }
}
