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
/** Of the time that a slow speaker takes, the quickest one needs this much. */
const QUICK = 0.4;

/** What was said without a pause between two sentences; places are counted in samples. */
interface Phrase {
  start: number;
  end: number;
}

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
    this.keepFrom(this.nextSentence(by) ?? this.endOfSentence() ?? this.samples - OVERLAP_SECONDS * this.sampleRate);
  }

  /** Of many that wait, the oldest sentence has its final text, which takes a slow speaker so long. */
  understoodFirst(seconds: number): void {
    this.keepFrom(this.endOfFirst(seconds * this.sampleRate));
  }

  /** The service hears all of it and finds no words. */
  silent(): void {
    this.shorten(SILENT_SECONDS * this.sampleRate);
  }

  clear(): void {
    this.shorten(0);
    this.whole = true;
  }

  private keepFrom(place: number): void {
    this.shorten(this.samples - place);
    this.known = Math.min(this.samples, OVERLAP_SECONDS * this.sampleRate);
    this.whole = true;
  }

  private isPause = (samples: number): boolean => samples >= PAUSE_SECONDS * this.sampleRate;

  private get phrases(): Phrase[] {
    const loud = QUIET * Math.max(...this.pieces.map(({ peak }) => peak));
    const phrases: Phrase[] = [];
    let at = 0;
    for (const { frame: { length }, peak } of this.pieces) {
      const last = phrases.at(-1);
      if (peak > loud) {
        if (last && !this.isPause(at - last.end)) last.end = at + length;
        else phrases.push({ start: at, end: at + length });
      }
      at += length;
    }
    return phrases;
  }

  /** The pause before what was said when all of this one was known. */
  private nextSentence(by: Pcm | undefined): number | undefined {
    const known = this.pieces.findIndex(({ frame }) => frame === by) + 1;
    if (known === 0) return undefined;
    const place = this.pieces.slice(0, known).reduce((sum, { frame }) => sum + frame.length, 0);
    const { phrases } = this;
    const next = phrases.findIndex(({ start }) => start >= place);
    const pause = phrases[next - 1]?.end ?? 0;
    return next >= 0 && this.isPause(phrases[next]!.start - pause) ? pause : undefined;
  }

  /** Over a slow line the text of a sentence comes late, after part of the next one. */
  private endOfSentence(): number | undefined {
    const [previous, last] = [undefined, ...this.phrases].slice(-2);
    if (!last) return undefined;
    // Even the last sound of a word that is understood would be heard as that word again.
    if (this.isPause(this.samples - last.end)) return Math.max(last.end, this.samples - OVERLAP_SECONDS * this.sampleRate);
    return previous && previous.end > this.known ? previous.end : undefined;
  }

  /** At its first possible pause, for what goes is never heard again. */
  private endOfFirst(most: number): number {
    const least = most * QUICK;
    let said = 0;
    let surely = 0;
    for (const { start, end } of this.phrases) {
      if (said < least) surely = Math.min(end, start + least - said);
      said += end - start;
      if (said > most) break;
      if (said >= least && this.isPause(this.samples - end)) return end;
    }
    return surely;
  }

  /** Keeps the newest; at least so much of them. */
  private shorten(samples: number): void {
    while (this.pieces[0] && this.samples - this.pieces[0].frame.length >= samples) {
      const { length } = this.pieces.shift()!.frame;
      this.samples -= length;
      this.known = Math.max(0, this.known - length);
    }
  }
}
