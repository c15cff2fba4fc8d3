import { recordingOwner } from '../pipeline';
import type { NativeCapture } from './native-capture';
import type { PageCapture } from './page-capture';

/** The shortest time between two marks. */
const MARK_GAP_SEC = 2;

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
  stoppedAt: number | null = null;
  paused = false;
  /** The microphone is gone; what was recorded until then is kept. */
  interrupted = false;
  /** A pause or its end is under way. */
  changing = false;
  /** What the user wants once that has ended: paused or not. */
  wantsPause = false;
  /** Deletes the page's own copy, once the sound is kept elsewhere. */
  forgetSound: () => void = () => undefined;
  /** Lets go of what kept the app alive for this recording. */
  release: () => void = () => undefined;
  /** Seconds into the recording that the user marked. */
  readonly marks: number[] = [];
  /** The live captions, sent along as a first transcript. */
  draft = '';
  /** What was spoken, as far as a language detection has found out. */
  language = 'zh';

  constructor(
    readonly capture: PageCapture | NativeCapture,
    /** The service answers a second upload under the same key with the record that it already has. */
    readonly clientRef: string,
    /** Whose recording it is, whoever is signed in when it ends. */
    readonly owner = recordingOwner(),
  ) {}

  get kind(): 'native' | 'web' {
    return this.capture.microphone ? 'web' : 'native';
  }

  /** The last wish waits until the recorder has answered the one before. */
  get willChange(): boolean {
    return this.changing && this.wantsPause !== this.paused;
  }

  seconds(): number {
    return Math.max(0, ((this.stoppedAt ?? performance.now()) - this.startedAt) / 1000);
  }

  stopClock(): void {
    this.stoppedAt ??= performance.now();
  }

  /** Lets the clock go on where it stood. */
  resumeClock(): void {
    if (this.stoppedAt !== null) this.startedAt += performance.now() - this.stoppedAt;
    this.stoppedAt = null;
  }

  /** Puts the clock to a length that the recorder itself has measured. */
  correctClock(seconds: number): void {
    this.startedAt = (this.stoppedAt ?? performance.now()) - seconds * 1000;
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
