import type { TemplateResult } from 'lit-html';
import { voiceButton, VoiceKey } from '../../translation';
import { hint } from './ask-aloud';

const HINT_AFTER_MS = 450;
const HINT_MS = 2400;

/** The microphone button of the chat. While it is held, spoken text is written into the field, to be sent by hand. */
export class AskKey {
  private readonly voice: VoiceKey;
  private isHinting = false;

  constructor(field: () => HTMLTextAreaElement, changed: () => void, signal: AbortSignal) {
    const onText = (text: string) => {
      const input = field();
      input.value = text;
      input.dispatchEvent(new Event('input'));
      input.scrollTop = input.scrollHeight;
    };
    const onRelease = () => field().focus();
    this.voice = new VoiceKey({ written: () => field().value, onText, onRelease, changed }, signal, { sampleRate: 16_000 });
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

  release(): void {
    void this.voice.release(false);
  }

  button(): TemplateResult {
    return voiceButton(this.voice, { id: 'od-askmic', className: `icon-button od-askmic ${this.isHinting ? 'hint' : ''}`, label: '按住说话' });
  }
}
