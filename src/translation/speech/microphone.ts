import { on, telemetry } from '../../core';
import {
  capturePcm, endSound, listenToShell, NEAR_SPEECH, openMicrophone, rememberRawCapture, SpeechLevel, type Pcm,
} from '../../core/media';
import { track } from '../../core/telemetry/track';
import { within } from '../../net';
import { currentRecording } from '../../recording';
import { injected } from '../../shell';
import { SPEECH_RATE, to16k } from './resample';

const FIRST_FRAME_MS = 2000;
/** A suspended audio engine delivers nothing. */
const LAST_FRAME_MS = 1000;

/** Resolves when all audio up to now has been delivered. Call it before the microphone closes, or the last word is lost. */
export type Delivered = () => Promise<void>;

type Hear = (frame: Pcm, sampleRate?: number) => void;

/**
 * Delivers the microphone's audio for a translation until the signal aborts: frames of about 100 ms at 16 kHz. Resolves with
 * the first frame, and fails when the microphone can't be opened. `onEnded`: the microphone is gone, and may be opened again.
 */
export async function listenToMicrophone(onFrame: (frame: Pcm) => void, signal: AbortSignal, onEnded: () => void): Promise<Delivered> {
  signal.throwIfAborted();
  const own = new AbortController();
  signal.addEventListener('abort', () => own.abort(), { once: true });
  const end = () => {
    if (own.signal.aborted) return;
    own.abort();
    onEnded();
  };

  let flows: () => void;
  const flowing = new Promise<void>((resolve) => (flows = resolve));
  const hear: Hear = (frame, sampleRate = SPEECH_RATE) => {
    flows();
    onFrame(to16k(frame, sampleRate));
  };
  const isShells = shellHears();
  const delivered = isShells ? hearShell(hear, own.signal) : await hearPage(hear, own.signal, end).catch((error) => {
    own.abort();
    throw error;
  });
  on('recording-changed', () => shellHears() !== isShells && end(), own.signal);
  // Words before the first frame would be lost. An audio engine that waits for a touch delivers none.
  await within(FIRST_FRAME_MS, flowing).catch(() => undefined);
  own.signal.throwIfAborted();
  return () => within(LAST_FRAME_MS, delivered()).catch(() => undefined);
}

/** While the shell records, a microphone opened by the page may silence the recording. The shell passes its audio on instead. */
function shellHears(): boolean {
  const recording = currentRecording();
  return injected.has('nativePcmStream') && recording?.kind === 'native' && recording.isRunning;
}

function hearShell(hear: Hear, signal: AbortSignal): Delivered {
  endSound();
  let came: () => void = () => undefined;
  listenToShell('phone', (frame, sampleRate) => {
    hear(frame, sampleRate);
    came();
  }, signal);
  // The next frame has the audio up to now.
  return () => new Promise((resolve) => (came = resolve));
}

async function hearPage(hear: Hear, signal: AbortSignal, end: () => void): Promise<Delivered> {
  const { stream, raw } = await openMicrophone(signal);
  // Another app has taken the microphone, or its headset is gone.
  stream.getAudioTracks()[0]?.addEventListener('ended', end, { signal });
  const level = new SpeechLevel(raw, ({ ratio, peak }) => {
    // Raw sound has no gate: its zeros are silence.
    if (raw) return;
    rememberRawCapture();
    telemetry('conv_capture_gate_detected', 'warn', `zr=${ratio}% peak=${peak}`);
    track('conv', 'capture_gate_detected', { zr: ratio, peak });
  }, NEAR_SPEECH);
  const { delivered } = await capturePcm(stream, (frame, sampleRate) => {
    level.adjust(frame);
    hear(frame, sampleRate);
  }, signal);
  return delivered;
}
