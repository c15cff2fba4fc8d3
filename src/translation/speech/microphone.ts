import { telemetry } from '../../core';
import { capturePcm, microphoneConstraints, NEAR_SPEECH, rememberRawCapture, SpeechLevel, wantsRawCapture, type Pcm } from '../../core/media';
import { within } from '../../net';
import { to16k } from './resample';

const FIRST_FRAME_MS = 2000;
/** An engine that stands still delivers nothing more. */
const LAST_FRAME_MS = 1000;

/** Resolves when all sound up to this moment has been handed over. Call it before the microphone closes, or the last word is lost. */
export type Delivered = () => Promise<void>;

let holder: AbortController | null = null;

/**
 * Opens the microphone for a translation until the signal aborts: frames of about 100 ms at 16 kHz. Some phones refuse
 * a second capture, so whoever asks last has the only one. Resolves when sound flows; fails when it can't be opened.
 */
export async function listenToMicrophone(onFrame: (frame: Pcm) => void, signal: AbortSignal, onEnded: () => void): Promise<Delivered> {
  holder?.abort();
  const own = (holder = new AbortController());
  const stop = () => own.abort();
  signal.addEventListener('abort', stop, { once: true });
  if (signal.aborted) stop();

  const raw = wantsRawCapture();
  const level = new SpeechLevel(raw, ({ ratio, peak }) => {
    rememberRawCapture();
    telemetry('conv_capture_gate_detected', 'warn', `zr=${ratio}% peak=${peak}`);
  }, NEAR_SPEECH);
  const microphone = await navigator.mediaDevices.getUserMedia({ audio: microphoneConstraints(raw) });
  const close = () => microphone.getTracks().forEach((track) => track.stop());
  if (own.signal.aborted) close();
  own.signal.throwIfAborted();
  own.signal.addEventListener('abort', close, { once: true });
  // Another app took it, or the headset that it belongs to is gone.
  microphone.getAudioTracks()[0]?.addEventListener('ended', () => own.signal.aborted || onEnded(), { signal: own.signal });

  let flows: () => void;
  const flowing = new Promise<void>((resolve) => (flows = resolve));
  const { delivered } = await capturePcm(microphone, (frame, sampleRate) => {
    flows();
    level.adjust(frame);
    onFrame(to16k(frame, sampleRate));
  }, own.signal);
  // Whoever is told to speak before the sound flows loses the first word. An engine that waits for a touch says nothing.
  await within(FIRST_FRAME_MS, flowing).catch(() => undefined);
  own.signal.throwIfAborted();
  return () => within(LAST_FRAME_MS, delivered()).catch(() => undefined);
}
