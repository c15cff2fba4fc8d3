/** 16-bit signed mono samples, the format of the recognisers. They expect little-endian, which all supported devices are. */
export type Pcm = Int16Array<ArrayBuffer>;

/** Converts the audio engine's samples (-1 to 1) to 16-bit ones. */
export function toPcm(samples: Float32Array): Pcm {
  const pcm = new Int16Array(samples.length);
  for (let index = 0; index < samples.length; index++) {
    const sample = Math.max(-1, Math.min(1, samples[index]!));
    pcm[index] = sample * (sample < 0 ? 32_768 : 32_767);
  }
  return pcm;
}

/** The peak among every `step`th sample. */
export function peakOf(pcm: Pcm, step: number): number {
  let peak = 0;
  for (let index = 0; index < pcm.length; index += step) peak = Math.max(peak, Math.abs(pcm[index]!));
  return peak;
}
