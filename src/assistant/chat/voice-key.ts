/*
 * Implements a button that dictates into a field while it is held. `hold` opens a Dictation and
 * `release` closes it; `dictation` is the state they share, set from the press until the release.
 * Work that resumes after waiting compares it with its own Dictation to find out whether its hold
 * still counts. `changed` tells the owner to draw the button again.
 */
import { html, type TemplateResult } from 'lit-html';
import { icon, toast } from '../../core';
import { Dictation, onHoldKey, onTapOfReader, SpokenText } from '../../translation';
import { hint } from './ask-aloud';

const HINT_AFTER_MS = 450;
const HINT_MS = 2400;

/** Held, it writes what is said into the question's field. Nothing is sent by it: the user looks it over first. */
export class VoiceKey {
  private dictation: Dictation | undefined;
  private readonly spoken = new SpokenText();
  /** The microphone is open. Until then nobody is told to speak: the first word would be lost. */
  isListening = false;
  private isHinting = false;

  constructor(private readonly field: () => HTMLInputElement, private readonly changed: () => void, private readonly signal: AbortSignal) {
    if (!hint.isWanted) return;
    hint.isWanted = false;
    const show = (isHinting: boolean, ms: number) => setTimeout(() => {
      this.isHinting = isHinting;
      changed();
    }, ms);
    // The second delay includes the first: the hint shows from 450 ms to 2850 ms after creation.
    const timers = [show(true, HINT_AFTER_MS), show(false, HINT_AFTER_MS + HINT_MS)];
    signal.addEventListener('abort', () => timers.forEach(clearTimeout));
  }

  private async hold(): Promise<void> {
    if (this.dictation) return;
    // Browsers leave `mediaDevices` out on pages that weren't loaded securely, hence the check
    // before use.
    if (!navigator.mediaDevices?.getUserMedia) return toast('当前环境不支持语音输入');
    const field = this.field();
    const take = this.spoken.begin(field.value);
    const own: Dictation = new Dictation((said) => {
      // The last argument is true once this hold has been released or replaced. If `take` then
      // returns undefined, the field is left as it is.
      const text = take(said, field.value, this.dictation !== own);
      if (text === undefined) return;
      field.value = text;
      field.dispatchEvent(new Event('input'));
      field.scrollLeft = field.scrollWidth;
    }, this.signal, { sampleRate: 16_000 });
    this.dictation = own;
    this.changed();
    const isOpen = await own.start();
    // Opening can wait on a permission prompt. If the button was let go meanwhile, going on would
    // show it as listening with no hold behind it.
    if (this.dictation !== own) return;
    this.isListening = isOpen;
    // Were it kept, the check at the top would turn away another press until a release came.
    if (!isOpen) this.dictation = undefined;
    this.changed();
    if (!isOpen) toast('未开启麦克风权限，请在系统设置开启后重试');
  }

  release(): void {
    const own = this.dictation;
    if (!own) return;
    // Cleared before the focus moves: leaving the button fires its blur handler, which calls
    // `release` again and must find nothing to do. Words still arriving from `finish` are thereby
    // marked as late, too.
    this.dictation = undefined;
    this.isListening = false;
    this.changed();
    this.field().focus();
    void own.finish();
  }

  button(): TemplateResult {
    const hold = (event: PointerEvent) => {
      event.preventDefault();
      // The release is felt although the finger has slid off.
      (event.currentTarget as HTMLElement).setPointerCapture(event.pointerId);
      void this.hold();
    };
    // Pointer and keys work by holding and letting go; the click handler toggles instead, ending a
    // dictation under way or starting one.
    return html`<button type="button" id="od-askmic" class="icon-button od-askmic ${this.isListening ? 'on' : ''} ${this.isHinting ? 'hint' : ''}" aria-label="按住说话" aria-pressed=${this.isListening}
      @pointerdown=${hold} @pointerup=${() => this.release()} @pointercancel=${() => this.release()} @contextmenu=${(event: Event) => event.preventDefault()}
      @keydown=${onHoldKey(() => void this.hold())} @keyup=${onHoldKey(() => this.release())} @blur=${() => this.release()}
      @click=${onTapOfReader(() => (this.dictation ? this.release() : void this.hold()))}
    >${icon('microphone')}</button>`;
  }
}
