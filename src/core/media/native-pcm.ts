import { type Pcm } from './pcm';

/** What the shell sends while it streams audio: its own microphone's, or the recording card's. */
export interface NativePcmEvent {
  /** 16-bit mono samples. */
  pcmBase64?: string;
  sampleRate?: number;
  source?: string;
}

declare global {
  interface WindowEventMap {
    'kestro-native-pcm': CustomEvent<NativePcmEvent | undefined>;
  }
}

/** Listens to one of the shell's two sources until the signal aborts. Both may stream at the same time. */
export function listenToShell(source: 'phone' | 'card', onFrame: (frame: Pcm, sampleRate?: number) => void, signal: AbortSignal): void {
  window.addEventListener(
    'kestro-native-pcm',
    ({ detail }) => {
      if ((detail?.source === 'pen') !== (source === 'card')) return;
      const frame = decode(detail?.pcmBase64);
      if (frame) onFrame(frame, detail?.sampleRate);
    },
    { signal },
  );
}

/** Null for what isn't whole 16-bit samples. */
function decode(base64: string | undefined): Pcm | null {
  if (!base64) return null;
  try {
    const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
    return new Int16Array(bytes.buffer);
  } catch {
    return null;
  }
}
