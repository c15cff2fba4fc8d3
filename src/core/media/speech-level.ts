import { peakOf, type Pcm } from './pcm';

export interface ZeroGate {
  /** The percentage of samples that were exactly zero. */
  ratio: number;
  peak: number;
}

/** Every fourth sample of six seconds at 16 kHz. */
const TESTED_SAMPLES = 24_000;
const WANTED_PEAK = 20_000;

/** Thresholds for the peak of a frame. */
interface SpeechPeaks {
  /** Louder frames count as speech, and adjust the gain. */
  speech: number;
  /** Louder frames are amplified. */
  amplified: number;
}

/** For a meeting, with speakers across the table. */
const FAR_SPEECH: SpeechPeaks = { speech: 120, amplified: 0 };
/** For speech into the phone: quieter sound is background noise. */
export const NEAR_SPEECH: SpeechPeaks = { speech: 600, amplified: 300 };

/**
 * Amplifies quiet raw speech, and tests once whether the device's noise gate cuts quiet speech to exact zeros. Ordinary noise
 * suppression leaves small values. The gain doesn't affect the test, for zeros stay zeros.
 */
export class SpeechLevel {
  peak = 0;
  /** The present amplification. */
  gain = 1;

  private tested = 0;
  private zeros = 0;
  private decided = false;

  constructor(
    public raw: boolean,
    private readonly onZeroGate: (found: ZeroGate) => void,
    private readonly peaks = FAR_SPEECH,
  ) {}

  /** The percentage of zeros among the tested samples; null before any. */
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
    if (peak > this.peaks.speech) this.gain = Math.min(24, Math.max(1, this.gain * 0.85 + (WANTED_PEAK / peak) * 0.15));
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
