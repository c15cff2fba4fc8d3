/*
 * Runs the text translation screen for one visit. Typed, dictated and recalled words go into
 * `textScreen.text`, `Translation` is told about them, and `paint` redraws the screen from the
 * current state. `textScreen` and `textPair` are shared with other modules and are changed in
 * place, while `translation` and `voice` belong to the visit and get its signal. Finished
 * translations are read aloud or announced, depending on the settings and on whether a microphone
 * is in use.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { announce, beginningOf, icon, navigateBack, publish, toast, type Visit } from '../../core';
import { copyText } from '../../core/device/copy-text';
import { PAUSE_IN_WORD_MS } from '../../core/ui/pause-in-word';
import { onReturn } from '../../core/moments/on-return';
import { keepingFocus } from '../../core/ui/keeping-focus';
import { screenHead } from '../../core/ui/screen-head';
import { ignoreTaps } from '../../core/ui/steady-taps';
import { unlockSound } from '../aloud/playback';
import { currentRecording } from '../../recording';
import { readAloud } from '../aloud/reading';
import { languageOf } from '../languages';
import { pairPill } from '../pickers';
import { languagesOf, whenTranslated } from '../sessions/session';
import { talkConfig } from '../settings';
import { openOutput } from '../speech/output-sheet';
import { clearTextHistory, loadTextHistory, textHistory } from './history';
import { textScreen } from './open';
import { pickTextPair, textPair } from './pair';
import { tellIfCut } from './tell-if-cut';
import './text.css';
import { Translation } from './translation';
import { voiceButton } from './voice-button';
import { VoiceKey } from './voice-key';

declare global {
  interface Window {
    /** The microphone key of the text screen, for scripts outside the bundle. */
    __odTextVoice?: { hold(): void; release(wanted?: boolean): void; state(): { holding: boolean; base: string; partial: string } };
  }
}

/** Most of a line of the translation. */
const LINE_PX = 28;

/** Opens the system's share sheet, or copies the text where there is none. */
async function share(text: string): Promise<void> {
  if (!navigator.share) return copyText(text);
  // The user has cancelled.
  await navigator.share({ text }).catch(() => undefined);
}

/** 中→EN, if the languages are known. */
const pairOf = (lang_pair?: string) => lang_pair && languagesOf({ lang_pair }).map((code) => languageOf(code).short).join('→');

export function enter({ view, signal, returning }: Visit): void {
  // A text already in the field wins. The untranslated one is put back only when the field would
  // be empty.
  textScreen.text ||= textScreen.untranslated;
  // Spreading `false` adds nothing, so `voice` is passed only when the target is "zh". The
  // language is read from `textPair` at the moment of the call, and it comes after `options`, so
  // that a caller can't replace it.
  const read = (text: string, options: { queue?: boolean; control?: HTMLElement }) =>
    readAloud(text, { ...options, language: textPair.tl, ...(textPair.tl === 'zh' && { voice: 'longxiaochun' }) });

  // These callbacks use `voice`, a constant declared further down. They must not run while
  // `Translation` is being constructed, or reading it would throw.
  const translation = new Translation(paint, (text) => {
    // It was added at the top of the earlier texts.
    ignoreTaps(view.querySelector('#od-tt-hist')!);
    // An open microphone or a running recording would hear the voice. The user can still start it.
    if (!talkConfig.subOnly && !voice.isHeld && !currentRecording()) void read(text, { queue: true });
    else announce(text, textPair.tl);
  }, () => voice.isHeld, signal);

  const voice = new VoiceKey({
    onHold() {
      // Browsers tie the start of sound to a user's gesture. The press is one, while the
      // translation is read aloud later, without a gesture of its own.
      unlockSound();
      showAnswer();
    },
    onRelease: () => translation.putOff(),
    written: () => textScreen.text,
    onText(text, isLate) {
      textScreen.text = text;
      // The end of a sentence, such as its question mark, may follow half a second later.
      if (isLate) translation.soon(PAUSE_IN_WORD_MS);
      else translation.noteText();
      paint();
    },
    // A press that isn't a tap translates whatever the field holds, including words from before
    // the press, and shows a message if the field is empty. A tap with no translation owed does
    // nothing.
    onDone(isTap) {
      // A press without words translates a text that has no translation, such as after a change of languages.
      if (isTap ? translation.isOwed : textScreen.text) void translation.now();
      else if (!isTap) toast(navigator.onLine ? '没有识别到清晰语音 · 请重新说一次' : '网络异常，请稍后重试');
    },
    changed: paint,
  }, signal);

  const scrollUp = () => view.querySelector('.od-scroll')!.scrollTo(0, 0);

  /** At least the last line of the answer is visible, or it is below. */
  const isAnswerVisible = () => {
    const answer = view.querySelector('#od-tt-out p');
    // With the pane's top at 120, the answer's bottom must lie below 148. At 140 less than a line
    // shows, so it counts as hidden. At 900 it counts as visible, even if that is beyond the lower
    // edge, because scrolling up wouldn't be needed to reach it. The selector takes the first
    // paragraph, which may also be the progress line or the text of the failure card.
    return answer !== null && answer.getBoundingClientRect().bottom > answer.closest('.od-scroll')!.getBoundingClientRect().top + LINE_PX;
  };

  /** Scrolls up from the earlier texts. Not on `input`, nor later: the list would jump away under a finger that taps one of its rows. */
  const showAnswer = () => {
    if (!isAnswerVisible()) scrollUp();
  };

  // Serves `input` and `compositionend`. While an input method is composing, `typed` gets the
  // pause for an unfinished word. The event that ends the composition has no `isComposing`, so the
  // call then goes without that pause.
  const type = ({ target, isComposing }: InputEvent) => {
    textScreen.text = (target as HTMLTextAreaElement).value;
    translation.typed(isComposing ? PAUSE_IN_WORD_MS : undefined);
  };

  const paste = (event: ClipboardEvent) => {
    showAnswer();
    tellIfCut(event);
  };

  // `live` compares with what the textarea really holds instead of the value drawn last. If "" was
  // drawn and the user typed "abc" without a redraw, setting "" again would otherwise look like no
  // change, and "abc" would stay. The button that clears the text is drawn only while there is
  // text, so its handler moves the focus to the textarea.
  const field = () => html`
    <div class="od-txtin ${translation.error ? 'is-error' : ''}">
      <textarea id="od-tt-in" maxlength="5000" aria-label="原文" aria-invalid=${translation.error !== ''}
        .value=${live(textScreen.text)} @keydown=${showAnswer} @paste=${paste} @input=${type} @compositionend=${type}
        placeholder=${voice.listening ? '正在聆听，松开后翻译…' : '输入文字，立即翻译…'}></textarea>
      ${translation.error ? html`<p class="od-field-error" role="alert">${icon('warning')}${translation.error}</p>` : nothing}
      <div class="od-txtools">
        ${voiceButton(voice, { className: `icon-button od-txtop ${voice.isHeld ? 'held' : ''}`, label: voice.listening ? '正在语音输入，松开结束' : '按住语音输入' })}
        ${translation.isMissing
          ? html`<button type="button" class="chip accent" @click=${() => keepingFocus(view, () => void translation.now())}>重新翻译</button>`
          : nothing}
        ${textScreen.text
          ? html`<button type="button" class="icon-button" aria-label="清空" @click=${() => {
              textScreen.text = '';
              translation.typed();
              view.querySelector('textarea')!.focus();
            }}>${icon('close')}</button>`
          : nothing}
      </div>
    </div>`;

  const answer = (): TemplateResult | typeof nothing => {
    // `word.text` has three meanings below: undefined draws no dictionary card, an empty string
    // draws a spinner, and other text is the explanation.
    const { result, word } = translation;
    if (result.state === 'none') return nothing;
    if (result.state === 'failed') return failureCard();
    const { state, text = '' } = result;
    const readIt = ({ currentTarget }: Event) => read(text, { control: currentTarget as HTMLElement });
    return html`
      <div class="card od-txr">
        <small>${languageOf(textPair.tl).nm}</small>
        ${state === 'done'
          ? html`<p id="od-tt-dst" lang=${textPair.tl}>${text}</p>`
          : html`<p class="od-waits"><span><span class="od-spin"></span>翻译中…</span><span class="last">${text}</span></p>`}
        <div class="od-txacts ${state}">
          <button type="button" class="chip" @click=${readIt}>${icon('speaker')}朗读</button>
          <button type="button" class="chip" @click=${() => copyText(text)}>${icon('copy')}复制</button>
          <button type="button" class="chip" @click=${() => share(text)}>${icon('share')}分享</button>
        </div>
      </div>
      ${word.text === undefined
        ? nothing
        : html`<div class="card od-txr od-tt-dict"><small>词义</small>
            <p>${word.text || html`<span class="od-spin"></span> 查询中…`}</p></div>`}`;
  };

  const failureCard = () => html`<div class="card od-recover" role="alert">
    ${icon('warning')}<div><b>这次翻译没有完成</b><p>可能是网络波动或翻译服务暂时不可用。原文仍在输入框中，可直接重试。</p></div>
    <div class="od-txacts">
      <button type="button" class="button" @click=${() => copyText(textScreen.text)}>复制原文</button>
      <button type="button" class="button primary" @click=${() => translation.now()}>重新翻译</button>
    </div>
  </div>`;

  // Tapping a row restores its languages along with its text, because `read` and the answer's
  // heading take the language from `textPair`. The fields of `textPair` are assigned one by one,
  // since other modules hold the same object. An entry without `lang_pair` leaves the chosen
  // languages alone, and one without `dst` fills in just the source text.
  const history = () => {
    const items = textHistory();
    if (items.length === 0) return html`<p class="od-foot">暂无历史记录</p>`;
    return html`<ul class="desk-rows">${items.map(
      ({ src, dst, when, lang_pair }) => html`<li><button type="button" class="desk-row od-r" @click=${() => {
        translation.forget();
        textScreen.text = src;
        // Texts that earlier versions have stored lack their languages.
        if (lang_pair) [textPair.sl, textPair.tl] = languagesOf({ lang_pair });
        if (dst) translation.recall(dst);
        scrollUp();
        paint();
      }}>
        <span class="body"><span class="t">${beginningOf(src, 80)}</span>
          <span class="d">${[pairOf(lang_pair), whenTranslated(when)].filter(Boolean).join(' · ')}</span></span>${icon('forward')}
      </button></li>`,
    )}</ul>`;
  };

  function paint(): void {
    // The history or a translation may arrive after the visit has ended, and must not draw into
    // the view any more.
    if (signal.aborted) return;
    // Measured before rendering, because the new content changes the heights. A reader who has
    // scrolled down to the earlier texts is left there, while one who was looking at the answer is
    // brought back to it.
    const wasVisible = isAnswerVisible();
    render(
      html`<div id="od-talk-text-root" class="od-scr">
        ${screenHead({
          title: '文本翻译',
          back: () => navigateBack(window.__kxNavPrev === 'talk-records' ? 'talk-records' : 'talk'),
          actions: html`<button type="button" class="icon-button" aria-label="耳机与输出" @click=${openOutput}>${icon('headset')}</button>
            ${pairPill(textPair.sl, textPair.tl, () => pickTextPair('支持自动检测', paint, () => {
              translation.forget();
              if (translation.isOwed) void translation.now();
            }))}`,
        })}
        ${field()}
        <div class="od-scroll">
          <div id="od-tt-out">${answer()}</div>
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
    // A failure or a translation may be much shorter than the last translation.
    if (wasVisible) showAnswer();
  }

  publish({
    __odTextVoice: {
      hold: () => void voice.hold(),
      release: (wanted = true) => void voice.release(wanted),
      // During a second press this may give { holding: true, base: "明天见面吗？", partial: "下午" }: the
      // settled words and the current guess, kept apart.
      state: () => ({ holding: voice.isHeld, ...voice.spoken.parts }),
    },
  });
  // The first drawing has to wait until `field`, `answer` and `history` are initialized, as
  // `paint` uses them. It also creates the `.od-scroll` element that `scrollUp` expects.
  paint();
  // The browser remembers how far the list was scrolled on the last visit.
  if (!returning) scrollUp();
  // Paints at once with the stored list, and a second time when the service has answered. If the
  // service fails, the first drawing stands.
  void loadTextHistory(paint);
  onReturn(() => translation.result.state === 'failed' && translation.now(), signal);
  if (textScreen.holding) {
    // Cleared before the press starts, so that the next visit doesn't open the microphone by
    // itself.
    textScreen.holding = false;
    void voice.hold();
    // The finger is still on the key of the previous screen.
    for (const end of ['pointerup', 'pointercancel']) addEventListener(end, () => void voice.release(true), { once: true, signal });
  }
  // A text that was there on entry causes no input event, so a translation still owed for it is
  // started here.
  if (translation.isOwed) void translation.now();
}
