import type { Pcm } from '../media';

const KEPT_SECONDS = 40;
/** A final text comes after the pause that ends its sentence; by then the next one may have begun. */
const OVERLAP_SECONDS = 0.5;

/** The audio of the sentence under way: what the next connection has to hear if this one breaks. */
export class KeptAudio {
  frames: Pcm[] = [];
  /** False once the beginning of a very long sentence is gone. */
  whole = true;
  private samples = 0;

  constructor(private readonly sampleRate: number) {}

  /** While the service listens, the newest audio is kept; while it doesn't, the first words are. */
  add(frame: Pcm, heard: boolean): void {
    const limit = KEPT_SECONDS * this.sampleRate;
    if (!heard && this.samples >= limit) return;
    this.frames.push(frame);
    this.samples += frame.length;
    if (this.samples <= limit || !heard) return;
    this.whole = false;
    this.shorten(limit);
  }

  /** The sentence has its final text. */
  understood(): void {
    this.shorten(OVERLAP_SECONDS * this.sampleRate);
    this.whole = true;
  }

  clear(): void {
    this.shorten(0);
    this.whole = true;
  }

  private shorten(samples: number): void {
    while (this.samples > samples) this.samples -= this.frames.shift()!.length;
  }
}
