import { telemetry } from '../../core';
import { capturePcm, listenToShell, openMicrophone, peakOf, rememberRawCapture, SpeechLevel, wantsRawCapture } from '../../core/media';
import type { Pcm, ZeroGate } from '../../core/media';
import { track } from '../../core/telemetry/track';
import { injected } from '../../shell';

export interface CaptionOptions {
  /** The recording's own microphone: some devices refuse a second capture, or keep it silent. */
  microphone?: MediaStream;
  /** The shell records. */
  native?: boolean;
}

export interface CaptionSource {
  sampleRate: number;
  /** Figures about the capture, for telemetry. */
  report(): { [fact: string]: unknown };
}

/** Opens the recording's audio, from the shell or from the microphone, until the signal aborts. */
export async function openSource(options: CaptionOptions, onFrame: (frame: Pcm) => void, signal: AbortSignal): Promise<CaptionSource> {
  return options.native && injected.has('nativePcmStream') ? fromShell(onFrame, signal) : fromMicrophone(options.microphone, onFrame, signal);
}

function fromShell(onFrame: (frame: Pcm) => void, signal: AbortSignal): CaptionSource {
  let peak = 0;
  listenToShell('phone', (frame) => {
    peak = Math.max(peak, peakOf(frame, 16));
    onFrame(frame);
  }, signal);
  return { sampleRate: 16_000, report: () => ({ path: 'native', peak }) };
}

async function fromMicrophone(shared: MediaStream | undefined, onFrame: (frame: Pcm) => void, signal: AbortSignal): Promise<CaptionSource> {
  const wasRaw = wantsRawCapture();
  const level = new SpeechLevel(wasRaw, (found) => reportZeroGate(found, wasRaw));
  const microphone = isLive(shared) ? shared : (await openMicrophone(signal)).stream;
  const { sampleRate, path, state } = await capturePcm(microphone, (frame) => {
    level.adjust(frame);
    onFrame(frame);
  }, signal);
  return {
    sampleRate,
    report: () => ({
      path,
      peak: level.peak,
      ctx: state(),
      sr: sampleRate,
      zr: level.zeroRatio ?? 'n/a',
      raw: level.raw,
      g: level.gain.toFixed(1),
    }),
  };
}

function isLive(stream?: MediaStream): stream is MediaStream {
  return stream?.getAudioTracks().some(({ readyState }) => readyState === 'live') ?? false;
}

/** The system's noise gate has cut speech to zeros. The next recording asks for an unprocessed microphone. */
function reportZeroGate({ ratio, peak }: ZeroGate, wasRaw: boolean): void {
  rememberRawCapture();
  telemetry('capture_gate_detected', 'warn', `zr=${ratio}% peak=${peak} raw=${wasRaw}`);
  track('asr', 'capture_gate_detected', { zr: ratio, peak, raw: wasRaw });
}
