import { peakOf, type Pcm } from './pcm';

export interface ZeroGate {
  /** Per cent of the samples that were exactly zero. */
  ratio: number;
  peak: number;
}

/** Six seconds at 16 kHz, of which every fourth sample is looked at. */
const TESTED_SAMPLES = 24_000;
const WANTED_PEAK = 20_000;

/** Peaks of a frame. Below them it is noise or silence. */
export interface SpeechPeaks {
  /** From here on it tells how loud the speaker is. */
  telling: number;
  /** From here on it is amplified. */
  amplified: number;
}

/** A meeting is heard from across the table. */
const FAR_SPEECH: SpeechPeaks = { telling: 120, amplified: 0 };
/** Somebody who speaks into the phone; what is quieter is the room. */
export const NEAR_SPEECH: SpeechPeaks = { telling: 600, amplified: 300 };

/**
 * Makes quiet raw speech louder, and finds out once whether the device cuts quiet speech to zeros: noise suppression
 * leaves a trembling signal, a gate leaves exact zeros. Multiplying keeps zeros zero, so the gain doesn't disturb that.
 */
export class SpeechLevel {
  peak = 0;
  /** How much the last frames were amplified. */
  gain = 1;

  private tested = 0;
  private zeros = 0;
  private decided = false;

  constructor(
    public raw: boolean,
    private readonly onZeroGate: (found: ZeroGate) => void,
    private readonly peaks = FAR_SPEECH,
  ) {}

  /** Zeros among the tested samples in per cent; null before any. */
  get zeroRatio(): number | null {
    return this.tested ? Math.round((this.zeros * 100) / this.tested) : null;
  }

  /** Changes the frame in place. */
  adjust(frame: Pcm): void {
    if (this.raw) this.amplify(frame);
    this.peak = Math.max(this.peak, peakOf(frame, 16));
    if (!this.decided) this.testForZeros(frame);
  }

  private amplify(frame: Pcm): void {
    const peak = peakOf(frame, 8);
    if (peak > this.peaks.telling) this.gain = Math.min(24, Math.max(1, this.gain * 0.85 + (WANTED_PEAK / peak) * 0.15));
    if (this.gain <= 1.01 || peak <= this.peaks.amplified) return;
    for (let index = 0; index < frame.length; index++) {
      frame[index] = Math.max(-32_768, Math.min(32_767, frame[index]! * this.gain));
    }
  }

  private testForZeros(frame: Pcm): void {
    for (let index = 0; index < frame.length; index += 4) {
      this.tested++;
      if (frame[index] === 0) this.zeros++;
    }
    if (this.tested < TESTED_SAMPLES) return;
    this.decided = true;
    const ratio = this.zeroRatio!;
    if (ratio <= 30 || this.peak <= 3000) return;
    this.raw = true;
    this.onZeroGate({ ratio, peak: this.peak });
  }
}
