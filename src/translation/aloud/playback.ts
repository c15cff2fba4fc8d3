import { measureLoudness } from './loudness';

// One audio context for all translated speech. It is never closed: platforms allow few of them, and only a touch may start
// one.

declare global {
  interface Window {
    __odAC?: AudioContext;
  }
}

/** For a media element, whose loudness can't be measured before it plays. */
const UNMEASURED_GAIN = 2.2;
const LATE_END_MS = 1500;

/** The media element for speech. On iPhones, one that has been loaded during a touch may start later, too. */
let speaker: HTMLAudioElement | undefined;

/** Plays where no audio context is running. Loaded by the first click, because speech may come long after the last one. */
const plainSpeaker = new Audio();
addEventListener('click', () => plainSpeaker.paused && plainSpeaker.load(), { capture: true, once: true });

/** To be called during a touch: from then on, sound may play at any time. */
export function unlockSound(): AudioContext | undefined {
  try {
    window.__odAC ??= new AudioContext();
    // After a phone call, the state on an iPhone is "interrupted".
    if (window.__odAC.state !== 'running') window.__odAC.resume().catch(() => undefined);
    speaker ??= speakerOf(window.__odAC);
    if (speaker.paused) speaker.load();
  } catch {
    // a media element plays instead
  }
  return window.__odAC;
}

function speakerOf(context: AudioContext): HTMLAudioElement {
  const mediaElement = new Audio();
  connect(context, new MediaElementAudioSourceNode(context, { mediaElement }), UNMEASURED_GAIN);
  return mediaElement;
}

export const soundMayPlay = () => window.__odAC?.state === 'running';

/** Plays an encoded sound at the common level. Resolves at its end or with the signal, and fails when it can't be decoded. */
export async function playSound(encoded: ArrayBuffer, signal: AbortSignal): Promise<void> {
  const context = unlockSound()!;
  const sound = await context.decodeAudioData(encoded);
  if (signal.aborted) return;
  const { gain } = measureLoudness(Array.from({ length: sound.numberOfChannels }, (_, channel) => sound.getChannelData(channel)));
  const source = new AudioBufferSourceNode(context, { buffer: sound });
  connect(context, source, gain);
  await new Promise<void>((resolve) => {
    // A context that the system suspends never reports the end.
    setTimeout(resolve, sound.duration * 1000 + LATE_END_MS);
    source.onended = () => resolve();
    signal.addEventListener('abort', () => resolve(), { once: true });
    source.start();
  });
  source.stop();
  source.disconnect();
}

/** Plays a sound through a media element. Resolves at its end, after a failure, or with the signal. */
export async function playElement(content: Blob, signal: AbortSignal): Promise<void> {
  const address = URL.createObjectURL(content);
  // While its context is suspended, the speaker is silent.
  const element = (soundMayPlay() && speaker) || plainSpeaker;
  element.src = address;
  await new Promise<void>((resolve) => {
    // The system may pause it for a phone call or a lost headset, and never resume.
    element.onended = element.onerror = element.onpause = () => resolve();
    signal.addEventListener('abort', () => resolve(), { once: true });
    element.play().catch(() => resolve());
  });
  element.pause();
  URL.revokeObjectURL(address);
}

/** The compressor only limits peaks. */
function connect(context: AudioContext, source: AudioNode, gain: number): void {
  const limiter = new DynamicsCompressorNode(context, { threshold: -3, knee: 4, ratio: 4, attack: 0.003, release: 0.18 });
  source.connect(new GainNode(context, { gain })).connect(limiter).connect(context.destination);
}
