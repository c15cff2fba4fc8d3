// Runs on the audio rendering thread. An unprocessed microphone is quiet: this amplifies speech up to four times, and
// limits peaks before they clip.

declare class AudioWorkletProcessor {
  process(inputs: Float32Array[][], outputs: Float32Array[][]): boolean;
}
declare function registerProcessor(name: string, processor: typeof AudioWorkletProcessor): void;

const KNEE = 0.92;
const ROOM = 1 - KNEE;

registerProcessor('kx-rec-gain', class extends AudioWorkletProcessor {
  private gain = 1;

  override process([input = []]: Float32Array[][], [output = []]: Float32Array[][]): boolean {
    for (const [channel, samples] of input.entries()) {
      const target = output[channel] ?? output[0];
      if (target) this.amplify(samples, target);
    }
    return true;
  }

  private amplify(samples: Float32Array, target: Float32Array): void {
    let peak = 0;
    for (let i = 0; i < samples.length; i += 8) peak = Math.max(peak, Math.abs(samples[i]!));
    if (peak > 0.008) this.gain = 0.94 * this.gain + 0.06 * Math.min(4, Math.max(1, 0.38 / peak));
    for (let i = 0; i < samples.length; i++) {
      const loud = samples[i]! * this.gain;
      const size = Math.abs(loud);
      target[i] = size <= KNEE ? loud : Math.sign(loud) * (KNEE + ROOM * Math.tanh((size - KNEE) / ROOM));
    }
  }
});
