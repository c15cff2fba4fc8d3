import type { Pcm } from '../../core/media';

export const SPEECH_RATE = 16_000;

/** Converts a frame to the 16 kHz of the translation service. The nearest sample is good enough for speech. */
export function to16k(frame: Pcm, sampleRate: number): Pcm {
  if (sampleRate === SPEECH_RATE) return frame;
  const ratio = sampleRate / SPEECH_RATE;
  const result = new Int16Array(Math.floor(frame.length / ratio));
  for (let index = 0; index < result.length; index++) result[index] = frame[Math.floor(index * ratio)] ?? 0;
  return result;
}
