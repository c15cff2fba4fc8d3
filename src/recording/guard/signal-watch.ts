import { injected } from '../../shell';
import { LOW_RMS, micQualityState, type MicrophoneState } from './rules';

const CLIPPING_PEAK = 0.98;

/** Judges the shell's microphone over one recording. Without a level from the shell the result is always "normal". */
export class SignalWatch {
  private polls = 0;
  private clipped = 0;
  private lowSince: number | null = null;

  poll(): MicrophoneState {
    this.polls++;
    const level = injected.now('getCurrentLevel');
    if ((level?.peak ?? 0) >= CLIPPING_PEAK) this.clipped++;
    if (level?.rms !== undefined && level.rms < LOW_RMS) this.lowSince ??= Date.now();
    else this.lowSince = null;
    const lowSec = this.lowSince === null ? 0 : (Date.now() - this.lowSince) / 1000;
    return micQualityState({ clipRatio: this.clipped / this.polls, rms: level?.rms, lowSec });
  }

  /** For a pause: its silence says nothing about the microphone. */
  reset(): void {
    this.clipped = 0;
    this.lowSince = null;
  }
}
