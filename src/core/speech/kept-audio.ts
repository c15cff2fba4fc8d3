import { peakOf, type Pcm } from '../media';

/** No sentence is that long, but an outage may be. */
const KEPT_SECONDS = 180;
/** What was said before that has long been guessed at; a line that has died is noticed by then. */
const SILENT_SECONDS = 60;
/** A final text comes after the pause that ends its sentence; by then the next one may have begun. */
const OVERLAP_SECONDS = 0.5;
/** Between two sentences. */
const PAUSE_SECONDS = 0.3;
/** In a pause, a frame is this much quieter than the loudest one. */
const QUIET = 0.2;
/** Of the time that a slow speaker takes, a quick one needs this much. */
const QUICK = 0.45;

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

  get newest(): Pcm | undefined {
    return this.pieces.at(-1)?.frame;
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

  /** The sentence has its final text. All its words were known when `by` was the newest frame, if that is known. */
  understood(by?: Pcm): void {
    this.keepNewest(this.sincePauseAfter(by) ?? this.sinceSentence() ?? OVERLAP_SECONDS * this.sampleRate);
  }

  /** Of many that wait, the oldest sentence has its final text, which takes a slow speaker so long. */
  understoodFirst(seconds: number): void {
    this.keepNewest(this.samples - this.firstSentence(seconds * this.sampleRate));
  }

  /** The service hears all of it and finds no words. */
  silent(): void {
    this.shorten(SILENT_SECONDS * this.sampleRate);
  }

  clear(): void {
    this.shorten(0);
    this.whole = true;
  }

  private keepNewest(samples: number): void {
    this.shorten(samples);
    this.known = Math.min(this.samples, OVERLAP_SECONDS * this.sampleRate);
    this.whole = true;
  }

  private get loud(): number {
    return QUIET * Math.max(...this.pieces.map(({ peak }) => peak));
  }

  /** How much to keep when the next sentences were said before this one had its text. */
  private sincePauseAfter(by: Pcm | undefined): number | undefined {
    const { loud } = this;
    let [at, pause, isKnown] = [0, 0, false];
    for (const { frame, peak } of this.pieces) {
      const isSpoken = peak > loud;
      if (isSpoken && isKnown && pause >= PAUSE_SECONDS * this.sampleRate) return this.samples - at + pause;
      pause = isSpoken ? 0 : pause + frame.length;
      at += frame.length;
      isKnown ||= frame === by;
    }
    return undefined;
  }

  /** How much to keep from the pause behind the sentence on. Over a slow line its text comes late, after part of the next one. */
  private sinceSentence(): number | undefined {
    const { loud } = this;
    let since = 0;
    let pause = 0;
    let isSpoken = false;
    for (const { frame, peak } of [...this.pieces].reverse()) {
      if (peak > loud) {
        if (pause >= PAUSE_SECONDS * this.sampleRate) {
          // Even the last sound of a word that is understood would be heard as that word again.
          if (!isSpoken) return Math.min(since, OVERLAP_SECONDS * this.sampleRate);
          return this.samples - since > this.known ? since : undefined;
        }
        isSpoken = true;
        pause = 0;
      } else {
        pause += frame.length;
      }
      since += frame.length;
    }
    return undefined;
  }

  /** Where it ends: at its first possible pause, for what goes is never heard again. */
  private firstSentence(most: number): number {
    const { loud } = this;
    const shortestPause = PAUSE_SECONDS * this.sampleRate;
    const least = most * QUICK;
    let [at, spoken, pause, earliest] = [0, 0, 0, 0];
    for (const { frame, peak } of this.pieces) {
      at += frame.length;
      if (peak > loud) {
        spoken += frame.length;
        pause = 0;
        if (spoken <= least) earliest = at;
        if (spoken > most) break;
      } else {
        pause += frame.length;
        if (spoken >= least && pause >= shortestPause) return at - pause;
      }
    }
    return earliest;
  }

  private shorten(samples: number): void {
    while (this.samples > samples) {
      const { length } = this.pieces.shift()!.frame;
      this.samples -= length;
      this.known = Math.max(0, this.known - length);
    }
  }
}
