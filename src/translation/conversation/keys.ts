/*
 * Draws the two push-to-talk keys and the hint above them, and translates touch, keyboard and
 * screen reader input into `press`, `slide` and `release`. The caller owns `KeyState`; the pointer
 * handlers write `pointer` and `startY` into it, while `cancelling` is left to the actions. Which
 * key is down comes from the held turn of the conversation, not from the pointer.
 */
import { html, type TemplateResult } from 'lit-html';
import { unlockSound } from '../aloud/playback';
import { onHoldKey, onScreenReaderTap, tellsPressed } from '../hold-key';
import { languageOf } from '../languages';
import { talkConfig } from '../settings';
import type { Conversation } from './conversation';
import { holdTexts } from './hold-texts';
import type { Side } from './turn';

/** A release this far above the press cancels the turn. */
const CANCEL_PX = 70;

export interface KeyState {
  cancelling: boolean;
  /**
   * The finger that holds a key; undefined while none does, as with the keyboard. A `blur`
   * releases the key only in that case.
   */
  pointer?: number;
  /**
   * Height of the press in the window. Pressed at 600, the finger cancels at 529 (71 px above),
   * but not yet at 530.
   */
  startY: number;
}

interface KeyActions {
  press(side: Side): void;
  /** The finger has moved into or out of the area that cancels. */
  slide(cancelling: boolean): void;
  release(cancelled: boolean): void;
}

const SIDES: Side[] = ['me', 'them'];

/** One key for each person. */
export function keys({ held, listening }: Conversation, state: KeyState, actions: KeyActions): TemplateResult {
  const side = held?.dir;
  return html`<div class="od-hkeys ${side ? 'holding' : ''}">
    ${SIDES.map((own) => key(own, side === own, listening, state, actions))}
  </div>`;
}

/** The line above the keys, in the language of the speaker. */
export function hint({ held, listening }: Conversation, { cancelling }: KeyState): string {
  const { langMe, langThem } = talkConfig;
  const side = held?.dir;
  // A held key isn't enough: until the microphone is open, the hint doesn't claim to be listening.
  if (!side || !listening) return '按住说话 · 松开即译';
  // The user's side has Chinese texts whatever `langMe` is.
  const texts = holdTexts(side === 'me' ? 'zh' : langThem);
  if (cancelling) return texts.cancel;
  return side === 'me' ? `正在收音（${languageOf(langMe).nm}）· 松开即译` : texts.listen;
}

function key(side: Side, on: boolean, listening: boolean, state: KeyState, { press, slide, release }: KeyActions): TemplateResult {
  const language = side === 'me' ? talkConfig.langMe : talkConfig.langThem;
  const texts = holdTexts(side === 'me' ? 'zh' : language);
  // The order matters: a key that isn't held, or has no open microphone yet, shows `hold` even
  // while `cancelling` is set.
  const line = !on || !listening ? texts.hold : state.cancelling ? (side === 'me' ? '松开取消' : texts.cancel) : texts.listen;
  const classes = ['od-hkey od-hold', side, on && 'on', on && listening && 'hears', on && state.cancelling && 'cancel'].filter(Boolean).join(' ');
  // Pointer capture keeps the moves coming after the finger has left the key, and its loss covers
  // both lifting and a cancelled touch. A second finger on the other key replaces `state.pointer`,
  // so moves and lifting of the first are ignored from then on.
  return html`<button type="button" class=${classes} data-hk=${side} aria-pressed=${tellsPressed(on)} ?data-hears=${on}
    @contextmenu=${(event: Event) => event.preventDefault()}
    @pointerdown=${(event: PointerEvent) => {
      if (on && state.pointer !== undefined) return;
      (event.currentTarget as HTMLElement).setPointerCapture(event.pointerId);
      Object.assign(state, { pointer: event.pointerId, startY: event.clientY });
      unlockSound();
      press(side);
    }}
    @pointermove=${(event: PointerEvent) => {
      if (event.pointerId !== state.pointer) return;
      const cancelling = state.startY - event.clientY > CANCEL_PX;
      if (cancelling !== state.cancelling) slide(cancelling);
    }}
    @lostpointercapture=${(event: PointerEvent) => {
      if (event.pointerId !== state.pointer) return;
      state.pointer = undefined;
      release(state.cancelling);
    }}
    @keydown=${onHoldKey(() => press(side))} @keyup=${onHoldKey(() => release(false))}
    @click=${onScreenReaderTap(() => {
      // A tap on the other key changes the speaker.
      release(false);
      if (!on) press(side);
    })}
    @blur=${() => on && state.pointer === undefined && release(false)}>
    <b>${languageOf(language).nm}</b><small lang=${side === 'me' ? 'zh' : language}>${line}</small>
  </button>`;
}
