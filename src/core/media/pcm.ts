/** Samples as the recognisers take them: 16-bit signed, mono, little-endian as every device of ours is. */
export type Pcm = Int16Array<ArrayBuffer>;

/** Turns the audio engine's samples (-1 to 1) into 16-bit ones; the fraction is cut off. */
export function toPcm(samples: Float32Array): Pcm {
  const pcm = new Int16Array(samples.length);
  for (let index = 0; index < samples.length; index++) {
    const sample = Math.max(-1, Math.min(1, samples[index]!));
    pcm[index] = sample * (sample < 0 ? 32_768 : 32_767);
  }
  return pcm;
}

/** The loudest of every `step`th sample; enough to judge a level by. */
export function peakOf(pcm: Pcm, step: number): number {
  let peak = 0;
  for (let index = 0; index < pcm.length; index += step) peak = Math.max(peak, Math.abs(pcm[index]!));
  return peak;
}
