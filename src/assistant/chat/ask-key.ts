import { html, type TemplateResult } from 'lit-html';
import { icon, toast } from '../../core';
import { onHoldKey, onTapOfReader, VoiceKey } from '../../translation';
import { hint } from './ask-aloud';

const HINT_AFTER_MS = 450;
const HINT_MS = 2400;

/** Held, it writes what is said into the question's field. Nothing is sent by it: the user looks it over first. */
export class AskKey {
  private readonly voice: VoiceKey;
  private isHinting = false;

  constructor(private readonly field: () => HTMLInputElement, changed: () => void, signal: AbortSignal) {
    const onText = (text: string) => {
      const input = field();
      input.value = text;
      input.dispatchEvent(new Event('input'));
      input.scrollLeft = input.scrollWidth;
    };
    this.voice = new VoiceKey({ written: () => field().value, onText, changed }, signal, { sampleRate: 16_000 });
    if (!hint.isWanted) return;
    hint.isWanted = false;
    const show = (isHinting: boolean, ms: number) => setTimeout(() => {
      this.isHinting = isHinting;
      changed();
    }, ms);
    const timers = [show(true, HINT_AFTER_MS), show(false, HINT_AFTER_MS + HINT_MS)];
    signal.addEventListener('abort', () => timers.forEach(clearTimeout));
  }

  get isListening(): boolean {
    return this.voice.listening;
  }

  private hold(): void {
    if (!navigator.mediaDevices?.getUserMedia) return toast('当前环境不支持语音输入');
    void this.voice.hold();
  }

  release(): void {
    if (!this.voice.isHeld) return;
    void this.voice.release(false);
    this.field().focus();
  }

  button(): TemplateResult {
    const hold = (event: PointerEvent) => {
      event.preventDefault();
      // The release is felt although the finger has slid off.
      (event.currentTarget as HTMLElement).setPointerCapture(event.pointerId);
      this.hold();
    };
    return html`<button type="button" id="od-askmic" class="icon-button od-askmic ${this.isListening ? 'on' : ''} ${this.isHinting ? 'hint' : ''}" aria-label="按住说话" aria-pressed=${this.isListening}
      @pointerdown=${hold} @pointerup=${() => this.release()} @pointercancel=${() => this.release()} @contextmenu=${(event: Event) => event.preventDefault()}
      @keydown=${onHoldKey(() => this.hold())} @keyup=${onHoldKey(() => this.release())} @blur=${() => this.release()}
      @click=${onTapOfReader(() => (this.voice.isHeld ? this.release() : this.hold()))}
    >${icon('microphone')}</button>`;
  }
}
