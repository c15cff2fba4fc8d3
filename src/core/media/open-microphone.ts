import { microphoneConstraints, wantsRawCapture } from './microphone';
import { endSound } from './one-sound';

interface OpenMicrophone {
  /** Shared by all listeners: never stop its tracks. */
  stream: MediaStream;
  /** Without the system's processing. */
  raw: boolean;
}

interface Capture {
  opening: Promise<MediaStream>;
  raw: boolean;
  users: number;
}

let shared: Capture | undefined;

/**
 * Opens the page's microphone until the signal aborts. All listeners share one capture, for some phones mute the older of
 * two. Rejects when the user or the system refuses.
 */
export async function openMicrophone(signal: AbortSignal): Promise<OpenMicrophone> {
  signal.throwIfAborted();
  endSound();
  const own = (shared ??= capture());
  own.users++;
  signal.addEventListener('abort', () => release(own), { once: true });
  const stream = await own.opening;
  signal.throwIfAborted();
  return { stream, raw: own.raw };
}

function capture(): Capture {
  const raw = wantsRawCapture();
  const own = { opening: navigator.mediaDevices.getUserMedia({ audio: microphoneConstraints(raw) }), raw, users: 0 };
  own.opening.then(
    // An ended capture, whose headset was unplugged, say, must not be shared any more.
    (stream) => stream.getAudioTracks()[0]?.addEventListener('ended', () => forget(own)),
    () => forget(own),
  );
  return own;
}

function release(own: Capture): void {
  if (--own.users > 0) return;
  forget(own);
  own.opening.then((stream) => stream.getTracks().forEach((track) => track.stop()), () => undefined);
}

function forget(own: Capture): void {
  if (shared === own) shared = undefined;
}
