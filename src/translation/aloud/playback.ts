import { measureLoudness } from './loudness';

// One audio engine for everything that the translation says. It is never closed: platforms allow few of them, and
// only a touch may start one.

declare global {
  interface Window {
    __odAC?: AudioContext;
  }
}

/** For speech that can't be measured before it plays. */
const UNMEASURED_GAIN = 2.2;
const LATE_END_MS = 1500;

/** Call it inside a touch: from then on sound may play by itself. */
export function unlockSound(): AudioContext | undefined {
  try {
    window.__odAC ??= new AudioContext();
    // An iPhone calls it interrupted after a phone call.
    if (window.__odAC.state !== 'running') window.__odAC.resume().catch(() => undefined);
  } catch {
    // without an engine, a media element plays
  }
  return window.__odAC;
}

export const soundMayPlay = () => window.__odAC?.state === 'running';

/** Plays an encoded sound at the common loudness. Resolves at its end, or when the signal stops it; fails when it can't be read. */
export async function playSound(encoded: ArrayBuffer, signal: AbortSignal): Promise<void> {
  const context = unlockSound()!;
  const sound = await context.decodeAudioData(encoded);
  if (signal.aborted) return;
  const { gain } = measureLoudness(Array.from({ length: sound.numberOfChannels }, (_, channel) => sound.getChannelData(channel)));
  const source = new AudioBufferSourceNode(context, { buffer: sound });
  connect(context, source, gain);
  await new Promise<void>((resolve) => {
    // An engine that the system puts to sleep never reports the end.
    const timer = setTimeout(resolve, Math.ceil((sound.duration || 1) * 1000) + LATE_END_MS);
    const end = () => {
      clearTimeout(timer);
      resolve();
    };
    source.onended = end;
    signal.addEventListener('abort', end, { once: true });
    source.start();
  });
  source.stop();
  source.disconnect();
}

/** The same through a media element. Resolves at the end, however that comes. */
export async function playElement(content: Blob, signal: AbortSignal): Promise<void> {
  const address = URL.createObjectURL(content);
  const element = new Audio(address);
  // In an engine that stands still the element would be silent, which is worse than quiet.
  if (soundMayPlay()) connect(window.__odAC!, new MediaElementAudioSourceNode(window.__odAC!, { mediaElement: element }), UNMEASURED_GAIN);
  await new Promise<void>((resolve) => {
    // The system stops it for a phone call, or when a headset is gone, and may never go on.
    element.onended = element.onerror = element.onpause = () => resolve();
    signal.addEventListener('abort', () => resolve(), { once: true });
    element.play().catch(() => resolve());
  });
  element.pause();
  URL.revokeObjectURL(address);
}

/** The limiter only catches peaks; it doesn't shape the loudness. */
function connect(context: AudioContext, source: AudioNode, gain: number): void {
  const limiter = new DynamicsCompressorNode(context, { threshold: -3, knee: 4, ratio: 4, attack: 0.003, release: 0.18 });
  source.connect(new GainNode(context, { gain })).connect(limiter).connect(context.destination);
}
