import { html, nothing, type TemplateResult } from 'lit-html';
import { icon } from '../../core';
import { onHoldKey, onScreenReaderTap, tellsPressed } from '../hold-key';
import type { VoiceKey } from './voice-key';

/** The button of a voice key. It has the class `on` while the microphone is open. */
export function voiceButton(voice: VoiceKey, { id, className, label }: { id?: string; className: string; label: string }): TemplateResult {
  const hold = () => void voice.hold();
  const release = () => void voice.release(true);
  const press = (event: PointerEvent) => {
    // Otherwise the field loses the focus, and the keyboard closes.
    event.preventDefault();
    // Otherwise the release is lost when the finger has slid off.
    (event.currentTarget as HTMLElement).setPointerCapture(event.pointerId);
    hold();
  };
  return html`<button type="button" id=${id ?? nothing} class="od-hold ${className} ${voice.listening ? 'on' : ''}"
    aria-label=${label} aria-pressed=${tellsPressed(voice.isHeld)} ?data-hears=${voice.isHeld}
    @pointerdown=${press} @pointerup=${release} @pointercancel=${() => voice.release(false)}
    @contextmenu=${(event: Event) => event.preventDefault()}
    @keydown=${onHoldKey(hold)} @keyup=${onHoldKey(release)} @blur=${release}
    @click=${onScreenReaderTap(() => (voice.isHeld ? release() : hold()))}>${icon('microphone')}</button>`;
}
