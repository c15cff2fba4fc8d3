// Synthetic voices differ in loudness. The page brings them to one level, and leaves the volume of the phone alone.

const TARGET_RMS = 0.28;
const MIN_GAIN = 0.85;
const MAX_GAIN = 6;
const SILENCE = 0.0001;
/** The number of samples that are measured of each channel. */
const READ_SAMPLES = 120_000;

interface Loudness {
  gain: number;
  rms: number;
  peak: number;
}

export function measureLoudness(channels: ArrayLike<number>[]): Loudness {
  let sum = 0;
  let count = 0;
  let peak = 0;
  for (const samples of channels) {
    const step = Math.max(1, Math.floor(samples.length / READ_SAMPLES));
    for (let index = 0; index < samples.length; index += step) {
      const level = Math.abs(samples[index]!) || 0;
      peak = Math.max(peak, level);
      sum += level * level;
      count++;
    }
  }
  const rms = count ? Math.sqrt(sum / count) : 0;
  const gain = rms > SILENCE ? TARGET_RMS / rms : 1;
  return { gain: Math.min(MAX_GAIN, Math.max(MIN_GAIN, gain)), rms, peak };
}
