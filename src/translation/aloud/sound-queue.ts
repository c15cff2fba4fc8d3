import { playSound, soundMayPlay, unlockSound } from './playback';

/** Plays the pieces of a running translation one after another, until its signal aborts. */
export class SoundQueue {
  private pieces: string[] = [];
  private playing = false;
  private blocked = false;

  /** `onBlocked`: the platform wants a touch before it lets sound play; nothing is dropped meanwhile. */
  constructor(private readonly onBlocked: () => void, private readonly signal: AbortSignal) {}

  add(base64: string): void {
    this.pieces.push(base64);
    void this.play();
  }

  /** Call it inside a touch. */
  async unlock(): Promise<void> {
    this.blocked = false;
    await unlockSound()?.resume().catch(() => undefined);
    void this.play();
  }

  private async play(): Promise<void> {
    if (this.playing) return;
    this.playing = true;
    while (this.pieces.length > 0 && !this.signal.aborted) {
      // A resume that isn't allowed never answers.
      await Promise.race([unlockSound()?.resume(), new Promise((resolve) => setTimeout(resolve, 300))]).catch(() => undefined);
      if (!soundMayPlay()) {
        if (!this.blocked) this.onBlocked();
        this.blocked = true;
        break;
      }
      const bytes = decode(this.pieces.shift()!);
      if (bytes) await playSound(bytes, this.signal).catch(() => undefined);
    }
    this.playing = false;
  }
}

function decode(base64: string): ArrayBuffer | undefined {
  try {
    return Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0)).buffer;
  } catch {
    return undefined;
  }
}
