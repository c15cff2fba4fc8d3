import { html, nothing, render, type TemplateResult } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { beginningOf, fmtWhen, icon, latest, navigateBack, publish, telemetry, toast, type Visit } from '../../core';
import { copyText, shareText } from '../../core/copy-text';
import { PAUSE_IN_WORD_MS } from '../../core/ui/pause-in-word';
import { onReturn } from '../../core/on-return';
import { screenHead } from '../../core/ui/screen-head';
import { whenUserLeaves } from '../../net';
import { unlockSound } from '../aloud/playback';
import { currentRecording } from '../../recording';
import { readAloud } from '../aloud/reading';
import { languageOf } from '../languages';
import { pairPill } from '../parts';
import { talkConfig } from '../settings';
import { openOutput } from '../speech/output-sheet';
import { translateText } from '../translate-text';
import { cleanTextInput, isPhrase } from './clean-text';
import { addToTextHistory, clearTextHistory, loadTextHistory, textHistory } from './history';
import { draft } from './open';
import { pickTextPair, textPair } from './pair';
import './text.css';
import { voiceButton } from './voice-button';
import { VoiceKey } from './voice-key';
import { WordCard } from './word-card';

declare global {
  interface Window {
    /** The microphone key of the text screen, for whoever drives it from outside. */
    __odTextVoice?: { hold(): void; release(wanted?: boolean): void; state(): { holding: boolean; text: string } };
  }
}

const TYPING_PAUSE_MS = 450;

type Result = { state: 'none' | 'pending' | 'failed' } | { state: 'done'; text: string };

/** One that was begun on an earlier visit may still be under way. */
const requests = latest();

/** What comes late mustn't be kept, nor sent, as the next user's. */
whenUserLeaves(() => {
  requests.begin();
  clearTextHistory();
});

export function enter({ view, signal }: Visit): void {
  let result: Result = draft.translation ? { state: 'done', text: draft.translation } : { state: 'none' };
  let error = '';
  let typing = 0;
  /** What the result is of, or will be. */
  let asked = '';
  const word = new WordCard(() => paint());
  const voice = new VoiceKey({
    onHold() {
      clearTimeout(typing);
      unlockSound();
    },
    written: () => draft.text,
    onText(text, isLate) {
      draft.text = draft.owed = text;
      if (isLate) translateSoon();
      paint();
    },
    onDone() {
      if (draft.text) void translate();
      else toast(navigator.onLine ? '没有识别到清晰语音 · 请重新说一次' : '网络异常，请稍后重试');
    },
    changed: () => paint(),
  }, signal);
  signal.addEventListener('abort', () => {
    clearTimeout(typing);
    word.clear();
  });

  const show = (next: Result) => {
    result = next;
    draft.translation = next.state === 'done' ? next.text : '';
    word.clear();
    paint();
  };

  /** Whatever is still under way belongs to a text that is gone. */
  const forget = () => {
    clearTimeout(typing);
    requests.begin();
    asked = draft.owed = '';
    error = '';
    show({ state: 'none' });
  };

  async function translate(): Promise<void> {
    clearTimeout(typing);
    const text = cleanTextInput(draft.text);
    error = text ? '' : '请输入要翻译的内容';
    if (!text || text === asked) return paint();
    draft.owed = asked = text;
    const isNewest = requests.begin();
    show({ state: 'pending' });
    const { sl, tl } = textPair;
    try {
      const translation = await translateText(text, sl, tl);
      if (!isNewest()) return;
      addToTextHistory(text, translation, `${sl}:${tl}`);
      if (cleanTextInput(draft.text) === text) Object.assign(draft, { translation, owed: '' });
      if (signal.aborted) return;
      show({ state: 'done', text: translation });
      // A microphone that is open would take it for somebody's words. Whoever wants it in a meeting asks for it.
      if (!talkConfig.subOnly && !voice.isHeld && !currentRecording()) void read(translation, true);
      if (isPhrase(text)) void word.explain(text);
    } catch (failure) {
      if (!isNewest() || signal.aborted) return;
      asked = '';
      show({ state: 'failed' });
      telemetry('translation_failed', 'warn', String((failure as Error).message).slice(0, 180));
    }
  }

  const read = (text: string, queue: boolean, control?: HTMLElement) =>
    readAloud(text, { queue, control, language: textPair.tl, ...(textPair.tl === 'zh' && { voice: 'longxiaochun' }) });

  const type = ({ target, isComposing }: InputEvent) => {
    draft.text = (target as HTMLTextAreaElement).value;
    voice.takeOver();
    clearTimeout(typing);
    error = '';
    if (cleanTextInput(draft.text)) {
      translateSoon(isComposing ? PAUSE_IN_WORD_MS : TYPING_PAUSE_MS);
      return paint();
    }
    forget();
    if (draft.text) error = '请输入要翻译的内容';
    paint();
  };

  const translateSoon = (pauseMs = TYPING_PAUSE_MS) => {
    clearTimeout(typing);
    if (cleanTextInput(draft.text) !== asked) draft.owed = draft.text;
    typing = window.setTimeout(() => void translate(), pauseMs);
  };

  const field = () => html`
    <div class="od-txtin ${error ? 'is-error' : ''}">
      <textarea id="od-tt-in" maxlength="5000" aria-label="原文" aria-invalid=${error !== ''} .value=${live(draft.text)} @input=${type} @compositionend=${type}
        placeholder=${voice.listening ? '正在聆听，松开后翻译…' : '输入文字，立即翻译…'}></textarea>
      ${error ? html`<p class="od-field-error" role="alert">${icon('warning')}${error}</p>` : nothing}
      <div class="od-txtools">
        ${voiceButton(voice, { className: `od-txtop ${voice.isHeld ? 'held' : ''}`, label: voice.listening ? '正在语音输入，松开结束' : '按住语音输入' })}
        ${draft.text
          ? html`<button type="button" class="icon-button" aria-label="清空" @click=${() => {
              draft.text = '';
              voice.takeOver();
              forget();
              view.querySelector('textarea')!.focus();
            }}>${icon('close')}</button>`
          : nothing}
      </div>
    </div>`;

  const answer = (): TemplateResult | typeof nothing => {
    if (result.state === 'none') return nothing;
    if (result.state === 'failed') return failureCard();
    const { nm } = languageOf(textPair.tl);
    if (result.state !== 'done') return html`<div class="card od-txr"><small>${nm}</small><p class="od-waits"><span class="od-spin"></span>翻译中…</p></div>`;
    const { text } = result;
    return html`
      <div class="card od-txr">
        <small>${nm}</small>
        <p id="od-tt-dst" lang=${textPair.tl}>${text}</p>
        <div class="od-txacts">
          <button type="button" class="chip" @click=${({ currentTarget }: Event) => read(text, false, currentTarget as HTMLElement)}>${icon('speaker')}朗读</button>
          <button type="button" class="chip" @click=${() => copyText(text)}>${icon('copy')}复制</button>
          <button type="button" class="chip" @click=${() => shareText(text)}>${icon('share')}分享</button>
        </div>
      </div>
      ${word.text === undefined
        ? nothing
        : html`<div class="card od-txr od-tt-dict"><small>词义</small><p>${word.text || html`<span class="od-spin"></span> 查询中…`}</p></div>`}`;
  };

  const failureCard = () => html`<div class="card od-recover" role="alert">
    ${icon('warning')}<div><b>这次翻译没有完成</b><p>可能是网络波动或翻译服务暂时不可用。原文仍在输入框中，可直接重试。</p></div>
    <div class="od-txacts">
      <button type="button" class="button" @click=${() => copyText(draft.text)}>复制原文</button>
      <button type="button" class="button primary" @click=${translate}>重新翻译</button>
    </div>
  </div>`;

  const history = () => {
    const items = textHistory();
    if (items.length === 0) return html`<p class="od-foot">暂无历史记录</p>`;
    return html`<ul class="desk-rows">${items.map(
      ({ src, dst, when }) => html`<li><button type="button" class="desk-row od-r" @click=${() => {
        voice.takeOver();
        forget();
        draft.text = src;
        if (dst) show({ state: 'done', text: dst });
        view.querySelector('.od-scroll')!.scrollTop = 0;
        paint();
      }}>
        <span class="body"><span class="t">${beginningOf(src, 80)}</span>
          <span class="d">${languageOf(textPair.sl).short}→${languageOf(textPair.tl).short} · ${fmtWhen(when)}</span></span>${icon('forward')}
      </button></li>`,
    )}</ul>`;
  };

  function paint(): void {
    if (signal.aborted) return;
    render(
      html`<div id="od-talk-text-root" class="od-scr">
        ${screenHead({
          title: '文本翻译',
          back: () => navigateBack(window.__kxNavPrev === 'talk-records' ? 'talk-records' : 'talk'),
          actions: html`<button type="button" class="icon-button" aria-label="耳机与输出" @click=${openOutput}>${icon('headset')}</button>
            ${pairPill(textPair.sl, textPair.tl, () => pickTextPair('支持自动检测', () => {
              const isOwed = draft.owed !== '';
              forget();
              if (isOwed) void translate();
            }))}`,
        })}
        ${field()}
        <div class="od-scroll">
          <div id="od-tt-out" aria-live="polite">${answer()}</div>
          <div class="desk-head"><h3>历史记录</h3>${textHistory().length > 0
            ? html`<button type="button" @click=${() => {
                clearTextHistory();
                paint();
              }}>清空</button>`
            : nothing}</div>
          <div id="od-tt-hist">${history()}</div>
        </div>
      </div>`,
      view,
    );
  }

  publish({
    __odTextVoice: {
      hold: () => void voice.hold(),
      release: (wanted = true) => void voice.release(wanted),
      state: () => ({ holding: voice.isHeld, text: draft.text }),
    },
  });
  paint();
  void loadTextHistory(paint);
  onReturn(() => result.state === 'failed' && translate(), signal);
  if (draft.holding) {
    draft.holding = false;
    void voice.hold();
    // The finger is still on the key of the screen before.
    for (const end of ['pointerup', 'pointercancel']) addEventListener(end, () => void voice.release(true), { once: true, signal });
  }
  if (draft.owed && cleanTextInput(draft.owed) === cleanTextInput(draft.text)) void translate();
}
