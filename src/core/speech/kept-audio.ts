import type { Pcm } from '../media';

/** No sentence is that long, but an outage may be. */
const KEPT_SECONDS = 180;
/** Audio without any text is silence by then. */
const SILENCE_SECONDS = 15;
/**
 * When the final text of a sentence comes, the next sentence may have begun: audio that was sent less than this time ago
 * belongs to it, for the service needs longer to answer.
 */
const TEXT_DELAY_MS = 250;
/** After an outage, more at once would leave unknown how much of it a final text covers. */
const FRAMES_AT_ONCE = 3;

interface SentFrame {
  frame: Pcm;
  at: number;
}

/** The audio since the last final text: a new connection has to hear it again. */
export class KeptAudio {
  /** The part that the current connection has sent. */
  private sent: SentFrame[] = [];

  constructor(private readonly sampleRate: number, private waiting: Pcm[]) {}

  get frames(): Pcm[] {
    return [...this.sent.map(({ frame }) => frame), ...this.waiting];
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

  /** The next frames to send. */
  takeNext(isSilent: boolean): Pcm[] {
    const next = this.waiting.splice(0, FRAMES_AT_ONCE);
    const at = Date.now();
    this.sent.push(...next.map((frame) => ({ frame, at })));
    this.forgetOld(isSilent ? SILENCE_SECONDS : KEPT_SECONDS);
    return next;
  }

  /** The connection is lost. */
  sendAgain(): void {
    this.waiting = this.frames;
    this.sent = [];
  }

  /** A sentence has its final text. */
  dropSentence(): void {
    const heardUntil = Date.now() - TEXT_DELAY_MS;
    this.sent = this.sent.filter(({ at }) => at > heardUntil);
  }

  clear(): void {
    this.sent = [];
    this.waiting = [];
  }

  private forgetOld(seconds: number): void {
    let tooMany = this.sent.reduce((sum, { frame }) => sum + frame.length, 0) - seconds * this.sampleRate;
    while (tooMany > 0) tooMany -= this.sent.shift()!.frame.length;
  }
}
