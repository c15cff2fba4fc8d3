/*
 * Runs the conversation screen: it draws the state of a `Conversation` and turns presses, slides
 * and releases of the keys into calls on it. `TalkScreen` creates the conversation and is given
 * `draw`; handlers change the state first and then paint. `keyState` is shared by the drawn keys,
 * the actions and the functions published on `window`, so that touch and outside scripts act on
 * the same press. A short message in `flash` takes the place of banner and hint for a moment.
 */
import { html, nothing, render } from 'lit-html';
import { announce, icon, publish, type Visit } from '../../core';
import { screenHead } from '../../core/ui/screen-head';
import { saveItem } from '../../net';
import { injected } from '../../shell';
import { languageOf } from '../languages';
import { pickLanguage } from '../pickers';
import { languagesOf } from '../sessions/session';
import { ENDING, TalkScreen } from '../sessions/talk-screen';
import { changeTalkConfig, talkConfig } from '../settings';
import { banner } from '../speech/banner';
import { NewestPill } from '../speech/newest-pill';
import { openOutput } from '../speech/output-sheet';
import { bubbles, guide, GUIDED } from './bubbles';
import { Conversation } from './conversation';
import './conversation.css';
import { correctTurn } from './edit-sheet';
import { hint, keys, type KeyState } from './keys';
import type { Side, Turn } from './turn';

declare global {
  interface Window {
    /** The conversation on screen and its keys, for scripts outside the bundle. */
    __odConv?: Conversation;
    __odConvHold?(side: Side): void;
    __odConvRelease?(): void;
    __odConvCancelArm?(on?: boolean): void;
  }
}

const HINT_MS = 1600;

export function enter(visit: Visit): void {
  const { view } = visit;
  const keyState: KeyState = { cancelling: false, startY: 0 };
  let flash = '';
  const screen = new TalkScreen(visit, Conversation, draw);
  const { talk: conversation, paint } = screen;
  const newest = new NewestPill(paint);

  function say(text: string): void {
    flash = text;
    announce(text);
    paint();
    setTimeout(() => {
      // A newer message has its own timer. Without this check, the timer of the older one would
      // remove it too early.
      if (flash !== text) return;
      flash = '';
      paint();
    }, HINT_MS);
  }

  const actions = {
    press(side: Side): void {
      if (screen.isEnding) return;
      // A press of the other key changes the speaker, even before the first key is released.
      if (conversation.held && conversation.held.dir !== side) conversation.release(keyState.cancelling);
      // Comes after the release above, so that the other speaker's turn is still finished during
      // an outage. `isOffline` needs a turn that has been cut off for more than 60 seconds; in a
      // shorter outage a new turn may begin, and its audio waits for the connection.
      if (conversation.isOffline) return say('网络不可用，恢复后自动继续');
      // A message still on screen would cover the hint that tells the speaker when to talk.
      flash = '';
      keyState.cancelling = false;
      conversation.press(side);
    },
    slide(cancelling: boolean): void {
      keyState.cancelling = cancelling;
      paint();
    },
    release(cancelled: boolean): void {
      // The result is undefined when no key was held, or when no audio had come yet. Nothing is
      // said here then; in the second case the conversation reports it through `troubles`.
      const released = conversation.release(cancelled);
      keyState.cancelling = false;
      if (released === 'cancelled') say('已取消');
      if (released === 'too-short') {
        say('说话时间太短');
        vibrate();
      }
      // From the next drawing on, `guide` finds this mark and returns nothing. A cancelled or too
      // short press leaves the guide in place.
      if (released === 'sent') saveItem(GUIDED, '1');
    },
  };

  function end(): void {
    void screen.end('本次对话没有内容', ({ title, turns, lang_pair, segments = [] }) => {
      const pair = languagesOf({ lang_pair }).map((code) => languageOf(code).short).join('↔');
      // The last two segments, each with its translation. `draft` leaves `dst` empty for an
      // incomplete turn, so the source text stands in for it.
      const last = segments.slice(-2).map(({ dir, src, dst }) => `${dir === 'me' ? '我' : '对方'}：${dst || src}`);
      return {
        title: '对话已结束',
        done: '对话完成',
        about: `${title} · ${pair}`,
        figures: [[String(turns), '对话轮次'], [pair, '语言对']],
        excerpt: html`<h3>对话速览</h3>${last.map((line) => html`<p>${line}</p>`)}`,
      };
    });
  }

  // The second picker opens from the callback of the first, after that choice is stored. A `Turn`
  // takes its languages when it is created, so a change applies from the next press and leaves a
  // held turn alone.
  function chooseLanguages(): void {
    const { langMe, langThem } = talkConfig;
    const key = (code: string) => `按住「${languageOf(code).nm}」键时的识别语言`;
    pickLanguage({ title: '我说', sub: key(langMe), current: langMe }, (mine) => {
      changeTalkConfig({ langMe: mine });
      paint();
      pickLanguage({ title: '对方说', sub: key(langThem), current: langThem }, (theirs) => {
        changeTalkConfig({ langThem: theirs });
        paint();
      });
    });
  }

  const dismiss = () => {
    conversation.troubles = {};
    paint();
  };

  function draw(): void {
    const { turns, mayHaveWords: hasBegun, headset, troubles } = conversation;
    const endButton = () => html`<button type="button" id="od-cv-endbtn" class="chip danger" @click=${end}>
      ${screen.isWaiting ? html`<span class="od-spin"></span>` : '结束'}</button>`;
    const bubbleActions = {
      replay: (turn: Turn, control: HTMLElement) => void conversation.replay(turn, control),
      edit: (turn: Turn) => correctTurn(turn, screen.changed),
    };
    // Counts as `bubbles` does. A turn without text has no bubble, so the guide can still be seen
    // during the first press until words arrive.
    const shown = turns.filter((turn) => !turn.isEmpty).length;
    render(
      html`<div id="od-talk-live-root" class="od-scr" ?inert=${screen.isWaiting}>
        ${screenHead({
          title: '对话翻译',
          sub: hasBegun ? (headset ? `🎧 ${headset}` : '双向互译') : '按住即开始',
          back: end,
          actions: html`<button type="button" class="icon-button" aria-label="耳机与输出" @click=${openOutput}>${icon('headset')}</button>
            ${hasBegun ? endButton() : nothing}`,
        })}
        <div id="od-cv-flow" class="od-scroll">${shown > 0 ? bubbles(conversation, bubbleActions) : guide()}</div>
        <div class="od-hdock">
          ${newest.button('od-cv-newpill', shown)}
          <div id="od-cv-banner">${flash
            ? html`<p class="od-flash">${flash}</p>`
            : banner(troubles, dismiss, html`<p id="od-cv-hint">${screen.isEnding ? ENDING : hint(conversation, keyState)}</p>`)}</div>
          ${screen.isEnding
            ? nothing // The microphone is closed.
            : html`${keys(conversation, keyState, actions)}
              <button type="button" class="chip" @click=${chooseLanguages}>${icon('swap')}切换语言</button>`}
        </div>
      </div>`,
      view,
    );
    // Must follow `render`: on the first drawing, `#od-cv-flow` doesn't exist before it.
    newest.update(view.querySelector<HTMLElement>('#od-cv-flow')!, shown);
  }

  publish({
    __odConv: conversation,
    __odConvHold: actions.press,
    // Scripts cancel in two steps: `__odConvCancelArm()` sets `cancelling`, then this release
    // passes it on. `__odConvCancelArm(false)` takes it back.
    __odConvRelease: () => actions.release(keyState.cancelling),
    __odConvCancelArm: (on = true) => actions.slide(on),
  });
  // Comes last because `draw` reads `newest`, `actions` and `dismiss`, which throw when read
  // before their declarations have run.
  paint();
}

function vibrate(): void {
  injected.tell('vibrate', 30);
  // 30 milliseconds. Some browsers have no `vibrate`, hence the optional call.
  navigator.vibrate?.(30);
}
