import { type Pcm } from './pcm';

/** Passes on the sound of one of the shell's two sources until the signal aborts. Both may stream at the same time. */
export function listenToShell(
  source: 'phone' | 'card',
  onFrame: (frame: Pcm, sampleRate?: number) => void,
  signal: AbortSignal,
): void {
  const decode = decoder();
  window.addEventListener(
    'kestro-native-pcm',
    ({ detail, timeStamp }) => {
      if ((detail?.source === 'pen') !== (source === 'card')) return;
      const frame = decode(detail?.pcmBase64, timeStamp);
      if (frame.length > 0) onFrame(frame, detail?.sampleRate);
    },
    { signal },
  );
}

/** After a longer gap, the next piece belongs to another recording. */
const GAP_MS = 5000;

/** A piece may end in the middle of a sample: the rest of it is added to the next piece. */
function decoder(): (base64: string | undefined, at: number) => Pcm {
  let rest = '';
  let lastAt = 0;
  return (base64 = '', at) => {
    if (at - lastAt > GAP_MS) rest = '';
    lastAt = at;
    try {
      const letters = rest + atob(base64);
      const whole = letters.length & ~1;
      rest = letters.slice(whole);
      return new Int16Array(Uint8Array.from(letters.slice(0, whole), (letter) => letter.charCodeAt(0)).buffer);
    } catch {
      return new Int16Array(0);
    }
  };
}
