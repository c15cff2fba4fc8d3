import type { Pcm } from '../media';

/** No sentence is that long, but an outage may be. */
const KEPT_SECONDS = 180;
/** Audio without any text is silence by then. */
const SILENCE_SECONDS = 15;
/** When the final text of a sentence comes, the next sentence may have begun: this much of it stays. */
const OVERLAP_SECONDS = 0.3;
/** While older audio is sent faster than it was spoken, more has followed the sentence. */
const CATCH_UP_OVERLAP_SECONDS = 1;
/** About three seconds: the audio of a short outage is sent at once. */
const SHORT_OUTAGE_FRAMES = 30;
const FRAMES_AT_ONCE = 5;

/** The audio since the last final text: a new connection has to hear it again. */
export class KeptAudio {
  /** The part that the current connection has sent. */
  private sent: Pcm[] = [];

  constructor(private readonly sampleRate: number, private waiting: Pcm[]) {}

  get frames(): Pcm[] {
    return [...this.sent, ...this.waiting];
  }

  get isEmpty(): boolean {
    return this.frames.length === 0;
  }

  get isAllSent(): boolean {
    return this.waiting.length === 0;
  }

  /** In a long outage, the first minutes stay. */
  add(frame: Pcm): void {
    const samples = this.waiting.reduce((sum, { length }) => sum + length, 0);
    if (samples < KEPT_SECONDS * this.sampleRate) this.waiting.push(frame);
  }

  /**
   * The next frames to send. After a long outage they are a few at a time: sent all at once, they would leave unknown how
   * much the service has heard when a final text comes.
   */
  takeNext(isSilent: boolean): Pcm[] {
    const next = this.waiting.splice(0, this.waiting.length > SHORT_OUTAGE_FRAMES ? FRAMES_AT_ONCE : SHORT_OUTAGE_FRAMES);
    this.sent = this.newest([...this.sent, ...next], isSilent ? SILENCE_SECONDS : KEPT_SECONDS);
    return next;
  }

  /** The connection is lost. */
  sendAgain(): void {
    this.waiting = this.frames;
    this.sent = [];
  }

  /** A sentence has its final text. */
  dropSentence(): void {
    this.sent = this.newest(this.sent, this.isAllSent ? OVERLAP_SECONDS : CATCH_UP_OVERLAP_SECONDS);
  }

  clear(): void {
    this.sent = this.waiting = [];
  }

  private newest(frames: Pcm[], seconds: number): Pcm[] {
    let first = frames.length;
    for (let samples = seconds * this.sampleRate; first > 0 && (samples -= frames[first - 1]!.length) >= 0; ) first--;
    return frames.slice(first);
  }
}
