import { inForm } from '../../net';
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
    const { peak = 0, rms } = inForm(injected.now('getCurrentLevel') ?? {}, { numbers: ['peak', 'rms'] });
    if (peak >= CLIPPING_PEAK) this.clipped++;
    if (rms !== undefined && rms < LOW_RMS) this.lowSince ??= Date.now();
    else this.lowSince = null;
    const lowSec = this.lowSince === null ? 0 : (Date.now() - this.lowSince) / 1000;
    return micQualityState({ clipRatio: this.clipped / this.polls, rms, lowSec });
  }

  /** For a pause: its silence says nothing about the microphone. */
  reset(): void {
    this.clipped = 0;
    this.lowSince = null;
  }
}
