import { toast } from '../../core';
import type { SpeechTask } from '../../core/speech';
import { Dictation } from './dictation';
import { SpokenText } from './spoken-text';

/** Nobody says anything in a shorter time. */
const TAP_MS = 500;

interface VoiceKeyEvents {
  onHold?(): void;
  onRelease?(): void;
  /** The text of the field. */
  written(): string;
  /** `isLate`: the key has been released. */
  onText(text: string, isLate: boolean): void;
  /** The last words have come after a release with `wanted`, and the user hasn't edited the text. */
  onDone?(isTap: boolean): void;
  changed(): void;
}

/** A push-to-talk key that dictates into a field. */
export class VoiceKey {
  /** The microphone is open. Words spoken before would be lost. */
  listening = false;
  private held: Dictation | null = null;
  private heldAt = 0;
  private ending: Dictation | null = null;
  readonly spoken = new SpokenText();

  constructor(private readonly events: VoiceKeyEvents, private readonly signal: AbortSignal, private readonly task?: SpeechTask) {}

  get isHeld(): boolean {
    return this.held !== null;
  }

  async hold(): Promise<void> {
    if (this.held) return;
    this.events.onHold?.();
    this.ending = null;
    const take = this.spoken.begin(this.events.written());
    const own: Dictation = new Dictation((final, partial) => {
      const text = take(final, partial, this.events.written(), this.held !== own);
      if (text !== undefined) this.events.onText(text, this.ending !== null);
    }, this.signal, this.task);
    this.held = own;
    this.heldAt = Date.now();
    this.events.changed();
    const opened = await own.start();
    if (this.held !== own) return;
    this.listening = opened;
    if (!opened) this.held = null;
    this.events.changed();
    if (!opened) toast(navigator.mediaDevices ? '未开启麦克风权限，请在系统设置开启后重试' : '当前环境不支持语音输入');
  }

  /** The words stay in the field. `wanted`: `onDone` follows. */
  async release(wanted: boolean): Promise<void> {
    const own = this.held;
    if (!own) return;
    this.held = null;
    this.listening = false;
    const isTap = Date.now() - this.heldAt < TAP_MS;
    if (isTap) toast('按住说话');
    this.ending = wanted ? own : null;
    this.events.changed();
    this.events.onRelease?.();
    await own.finish();
    if (this.ending === own && !this.signal.aborted && this.spoken.isShown(this.events.written())) this.events.onDone?.(isTap);
  }
}
