import { injected } from '../../shell';
import { LOW_RMS, micQualityState, type MicrophoneState } from './rules';

const CLIPPING_PEAK = 0.98;

/** Judges the shell's microphone over one recording. Without the shell's level it always reads as normal. */
export class SignalWatch {
  private looks = 0;
  private clipped = 0;
  private lowSince: number | null = null;

  look(): MicrophoneState {
    this.looks++;
    const level = injected()?.getCurrentLevel?.();
    if ((level?.peak ?? 0) >= CLIPPING_PEAK) this.clipped++;
    if (level?.rms !== undefined && level.rms < LOW_RMS) this.lowSince ??= Date.now();
    else this.lowSince = null;
    const lowSec = this.lowSince === null ? 0 : (Date.now() - this.lowSince) / 1000;
    return micQualityState({ clipRatio: this.clipped / this.looks, rms: level?.rms, lowSec });
  }

  /** A paused microphone is silent for a good reason. */
  forget(): void {
    this.clipped = 0;
    this.lowSince = null;
  }
}
