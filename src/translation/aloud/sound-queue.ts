import { beginSound } from '../../core/media';
import { playSound, soundMayPlay, unlockSound } from './playback';

/** Plays the sounds of a spoken translation one after another, until the signal aborts. */
export class SoundQueue {
  private pieces: string[] = [];
  private current: AbortController | undefined;
  private blocked = false;

  /** `onBlocked`: the platform plays no sound before a touch. The sounds wait for `unlock`. */
  constructor(private readonly onBlocked: () => void, signal: AbortSignal) {
    signal.addEventListener('abort', this.clear, { once: true });
  }

  add(base64: string): void {
    this.pieces.push(base64);
    void this.play();
  }

  /** Stops at once. Later sounds are played. */
  readonly clear = (): void => {
    this.pieces = [];
    this.current?.abort();
  };

  /** To be called during a touch. */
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
      // Without a touch, `resume` may never settle.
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
