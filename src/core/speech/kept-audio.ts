import { peakOf, type Pcm } from '../media';

/** No sentence is that long, but an outage may be. */
const KEPT_SECONDS = 180;
/** A final text comes after the pause that ends its sentence; by then the next one may have begun. */
const OVERLAP_SECONDS = 0.5;
/** Between two sentences. */
const PAUSE_SECONDS = 0.3;
/** In a pause, a frame is this much quieter than the loudest one. */
const QUIET = 0.2;

/** The audio of the sentence under way: what the next connection has to hear if this one breaks. */
export class KeptAudio {
  /** False once the beginning of a very long sentence is gone. */
  whole = true;
  private pieces: { frame: Pcm; peak: number }[] = [];
  private samples = 0;
  /** How much of it belongs to a sentence that is understood. */
  private known = 0;

  constructor(private readonly sampleRate: number) {}

  get frames(): Pcm[] {
    return this.pieces.map(({ frame }) => frame);
  }

  get seconds(): number {
    return this.samples / this.sampleRate;
  }

  /** While the service listens, the newest audio is kept; while it doesn't, the first words are. */
  add(frame: Pcm, heard: boolean): void {
    // Who has kept that much in an outage needs room for what is said while the service catches up with it.
    const limit = (heard ? 2 : 1) * KEPT_SECONDS * this.sampleRate;
    if (!heard && this.samples >= limit) return;
    this.pieces.push({ frame, peak: peakOf(frame, 10) });
    this.samples += frame.length;
    if (this.samples <= limit || !heard) return;
    this.whole = false;
    this.shorten(limit);
  }

  /** The oldest sentence has its final text, which took at most so long to say. Others may wait behind it. */
  understood(seconds = Infinity): void {
    const waiting = Math.max(0, this.samples - seconds * this.sampleRate);
    this.shorten(this.nextSentence(waiting) ?? (waiting || OVERLAP_SECONDS * this.sampleRate));
    this.known = Math.min(this.samples, OVERLAP_SECONDS * this.sampleRate);
    this.whole = true;
  }

  clear(): void {
    this.shorten(0);
    this.whole = true;
  }

  /** Over a slow line the final text comes late: how much was said since the pause behind its sentence, `least` or more. */
  private nextSentence(least: number): number | undefined {
    const loud = QUIET * Math.max(...this.pieces.map(({ peak }) => peak));
    let since = 0;
    let pause = 0;
    let isSpoken = false;
    for (const { frame, peak } of [...this.pieces].reverse()) {
      if (peak > loud) {
        if (pause >= PAUSE_SECONDS * this.sampleRate && since >= least) return isSpoken && this.samples - since > this.known ? since : undefined;
        isSpoken = true;
        pause = 0;
      } else {
        pause += frame.length;
      }
      since += frame.length;
    }
    return undefined;
  }

  private shorten(samples: number): void {
    while (this.samples > samples) {
      const { length } = this.pieces.shift()!.frame;
      this.samples -= length;
      this.known = Math.max(0, this.known - length);
    }
  }
}
