import { toast } from '../../core';
import { stopReading } from '../aloud/reading';
import { unlockSound } from '../aloud/playback';
import { Dictation } from './dictation';

interface VoiceKeyEvents {
  /** `isLate`: the key is free again, and the last words are still coming. */
  onText(text: string, isLate: boolean): void;
  /** The last words are in. */
  onDone(): void;
  changed(): void;
}

/** The key that is held to dictate into a field. */
export class VoiceKey {
  /** The microphone is open. Until then nobody is told to speak: the first word would be lost. */
  listening = false;
  private held: Dictation | null = null;
  private ending: Dictation | null = null;

  constructor(private readonly events: VoiceKeyEvents, private readonly signal: AbortSignal) {}

  get isHeld(): boolean {
    return this.held !== null;
  }

  /** `before`: what the field holds already. */
  async hold(before: string): Promise<void> {
    if (this.held) return;
    unlockSound();
    stopReading();
    this.ending = null;
    const own = (this.held = new Dictation(before, (text) => this.events.onText(text, this.ending === own), this.signal));
    this.events.changed();
    const opened = await own.start();
    if (this.held !== own) return;
    this.listening = opened;
    if (!opened) this.held = null;
    this.events.changed();
    if (!opened) toast('未开启麦克风权限，请在系统设置开启后重试');
  }

  /** What was said stays in the field; `wanted`: it is also to be translated. */
  async release(wanted: boolean): Promise<void> {
    const own = this.held;
    if (!own) return;
    this.held = null;
    this.listening = false;
    this.ending = wanted ? own : null;
    this.events.changed();
    await own.finish();
    if (this.ending === own && !this.signal.aborted) this.events.onDone();
  }
}
