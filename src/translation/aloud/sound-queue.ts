import { beginSound } from '../../core/media';
import { playSound, soundMayPlay, unlockSound } from './playback';

/** Plays the pieces of a running translation one after another, until its signal aborts. */
export class SoundQueue {
  private pieces: string[] = [];
  private current: AbortController | undefined;
  private blocked = false;

  /** `onBlocked`: the platform wants a touch before it lets sound play; nothing is dropped meanwhile. */
  constructor(private readonly onBlocked: () => void, signal: AbortSignal) {
    signal.addEventListener('abort', this.clear, { once: true });
  }

  add(base64: string): void {
    this.pieces.push(base64);
    void this.play();
  }

  /** Silence at once; what comes from now on is played. */
  readonly clear = (): void => {
    this.pieces = [];
    this.current?.abort();
  };

  /** Call it inside a touch. */
  async unlock(): Promise<void> {
    this.blocked = false;
    await unlockSound()?.resume().catch(() => undefined);
    void this.play();
  }

  private async play(): Promise<void> {
    if (this.current) return;
    beginSound(this.clear);
    while (this.pieces.length > 0) {
      const { signal } = (this.current = new AbortController());
      // A resume that isn't allowed never answers.
      await Promise.race([unlockSound()?.resume(), new Promise((resolve) => setTimeout(resolve, 300))]).catch(() => undefined);
      if (!soundMayPlay()) {
        if (!this.blocked) this.onBlocked();
        this.blocked = true;
        break;
      }
      if (signal.aborted) continue;
      const bytes = decode(this.pieces.shift()!);
      if (bytes) await playSound(bytes, signal).catch(() => undefined);
    }
    this.current = undefined;
  }
}

function decode(base64: string): ArrayBuffer | undefined {
  try {
    return Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0)).buffer;
  } catch {
    return undefined;
  }
}
