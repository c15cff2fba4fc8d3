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
      // A piece that can't be decoded is left out.
      await playPiece(this.pieces.shift()!, signal).catch(() => undefined);
    }
    this.current = undefined;
  }
}

async function playPiece(base64: string, signal: AbortSignal): Promise<void> {
  await playSound(Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0)).buffer, signal);
}
