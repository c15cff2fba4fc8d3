import { html, nothing, render } from 'lit-html';
import { icon, navigateTo, publish, screenHead, toast, type Visit } from '../../core';
import { saveItem } from '../../net';
import { injected } from '../../shell';
import { languageOf } from '../languages';
import { outputSheet, pickLanguage } from '../parts';
import { keepTalk, ownTalk, saveQuietly } from '../sessions/save-talk';
import { showEnd } from '../sessions/end-screen';
import { changeTalkConfig, talkConfig } from '../settings';
import { banner, type Notice } from '../speech/banner';
import { connectedHeadset } from '../speech/headset';
import { NewestPill } from '../speech/newest-pill';
import { watchHeadset } from '../speech/watch-headset';
import { bubbles, guide, GUIDED } from './bubbles';
import { Conversation } from './conversation';
import './conversation.css';
import { correctTurn } from './edit-sheet';
import { hint, keys, type KeyState } from './keys';
import type { Side } from './turn';

declare global {
  interface Window {
    /** The conversation on screen, and its keys for whoever drives it from outside. */
    __odConv?: Conversation;
    __odConvHold?(side: Side): void;
    __odConvRelease?(): void;
    __odConvCancelArm?(on?: boolean): void;
  }
}

const HINT_MS = 1600;

export function enter({ view, signal }: Visit): void {
  const scope = new AbortController();
  const id = ownTalk(scope.signal);
  const keyState: KeyState = { cancelling: false, startY: 0 };
  let notice: Notice = { kind: 'nothing' };
  let headset = '';
  let flash = '';
  let ending = false;
  let painting = 0;
  /** How many finished turns the copy on the device has. */
  let kept = 0;

  const conversation = new Conversation(() => {
    // Words come many times a second; the screen shows them once a frame.
    painting ||= requestAnimationFrame(paint);
  }, notify, scope.signal);
  const newest = new NewestPill(() => paint());

  signal.addEventListener('abort', () => {
    if (scope.signal.aborted) return;
    const draft = conversation.draft();
    scope.abort();
    void saveQuietly(id, draft);
  }, { once: true });

  function notify(next: Notice): void {
    if (next.kind === 'back-online') toast('网络已恢复，可继续对话');
    notice = next;
    paint();
  }

  function say(text: string): void {
    flash = text;
    paint();
    setTimeout(() => {
      if (flash !== text) return;
      flash = '';
      paint();
    }, HINT_MS);
  }

  const actions = {
    press(side: Side): void {
      if (ending) return;
      if (conversation.isOffline) return say('网络不可用，恢复后自动继续');
      flash = '';
      keyState.cancelling = false;
      const isFirst = !conversation.hasBegun;
      conversation.press(side);
      if (isFirst && !headset) void watchHeadset((name) => {
        headset = name;
        paint();
      }, scope.signal);
    },
    slide(cancelling: boolean): void {
      keyState.cancelling = cancelling;
      paint();
    },
    release(cancelled: boolean): void {
      const released = conversation.release(cancelled);
      keyState.cancelling = false;
      if (released === 'cancelled') say('已取消');
      if (released === 'too-short') {
        say('说话时间太短');
        vibrate();
      }
      if (released === 'sent') saveItem(GUIDED, '1');
    },
  };

  async function end(): Promise<void> {
    if (!conversation.hasBegun) return navigateTo('talk');
    if (ending) return;
    ending = true;
    paint();
    const draft = await conversation.end();
    scope.abort();
    if (signal.aborted) return void saveQuietly(id, draft);
    if (!draft.segments?.length) {
      toast('本次对话没有内容');
      return navigateTo('talk');
    }
    const pair = `${languageOf(talkConfig.langMe).short}↔${languageOf(talkConfig.langThem).short}`;
    const last = draft.segments.slice(-2).map(({ dir, src, dst }) => `${dir === 'me' ? '我' : '对方'}：${dst || src}`);
    await showEnd(view, id, draft, {
      title: '对话已结束',
      done: '对话完成',
      about: `${draft.title} · ${pair}`,
      figures: [[String(draft.turns), '对话轮次'], [pair, '语言对']],
      excerpt: html`<h3>对话速览</h3>${last.map((line) => html`<p>${line}</p>`)}`,
    }, signal);
  }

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

  function paint(): void {
    painting = 0;
    if (scope.signal.aborted && !ending) return;
    if (signal.aborted) return;
    const { turns, hasBegun } = conversation;
    const shown = turns.filter((turn) => !turn.isEmpty).length;
    const complete = turns.filter((turn) => turn.complete).length;
    if (complete !== kept && !ending) keepTalk(id, conversation.draft());
    kept = complete;
    render(
      html`<div id="od-talk-live-root" class="od-scr" ?inert=${ending}>
        ${screenHead({
          title: '对话翻译',
          sub: hasBegun ? (headset ? `🎧 ${headset}` : '双向互译') : '按住即开始',
          back: end,
          actions: html`<button type="button" class="icon-button" aria-label="耳机与输出" @click=${() => outputSheet(connectedHeadset)}>${icon('headset')}</button>
            ${hasBegun ? html`<button type="button" id="od-cv-endbtn" class="chip danger" @click=${end}>${ending ? html`<span class="od-spin"></span>` : '结束'}</button>` : nothing}`,
        })}
        <div id="od-cv-flow" class="od-scroll" role="log">${shown > 0
          ? bubbles(conversation, { replay: (turn, control) => void conversation.replay(turn, control), edit: (turn) => correctTurn(turn, paint) })
          : guide()}</div>
        <div class="od-hdock">
          ${newest.button('od-cv-newpill', shown)}
          <div id="od-cv-banner">${flash
            ? html`<p class="od-flash" role="alert">${flash}</p>`
            : banner(notice, () => notify({ kind: 'nothing' }), html`<p id="od-cv-hint" aria-live="polite">${hint(conversation, keyState)}</p>`)}</div>
          ${keys(conversation, keyState, actions)}
          <button type="button" class="chip" @click=${chooseLanguages}>${icon('swap')}切换语言</button>
        </div>
      </div>`,
      view,
    );
    newest.update(view.querySelector<HTMLElement>('#od-cv-flow')!, shown);
  }

  publish({
    __odConv: conversation,
    __odConvHold: actions.press,
    __odConvRelease: () => actions.release(keyState.cancelling),
    __odConvCancelArm: (on = true) => actions.slide(on),
  });
  paint();
}

function vibrate(): void {
  try {
    void injected()?.vibrate?.(30)?.catch(() => undefined);
    navigator.vibrate?.(30);
  } catch {
    // only a hint
  }
}
