/*
 * Draws the card's running recording into an element of its own on the transcript screen, and
 * removes it when the user goes to another view or the phone starts to record. Opening creates
 * that element and marks the screen; from then on, each change of the card repaints from the
 * current state until closing undoes both. The end of the stream doesn't close the page: it stays
 * with its text and shows that the recording has ended. The text area shows subtitle pairs if
 * there are some, otherwise the captions, otherwise a waiting message.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { $, App, icon, iconInText, navigateBack, navigateTo, on, viewElement } from '../core';
import { followNewest } from '../core/ui/follow-newest';
import { told } from '../core/ui/told';
import { languageName } from '../core/ui/languages';
import { paragraphsOf } from '../recording';
import { detectLanguage } from '../translation';
import { UNNAMED } from './actions';
import { settings } from './settings';
import { card, liveText, streamedMs } from './state';
import { chooseSubtitles } from './subtitle-sheet';
import { mmss } from './texts';
import { track } from './track';
import './live-view.css';

// Shows the card's recording on the phone's recording screen. The card's content is added beside the phone's own, which CSS
// hides in the meantime.

const screen = () => viewElement('transcript');
const isOpen = () => screen().dataset.recSrc === 'pen';

/**
 * Set from opening to closing. Changes of the card are painted only while it is set.
 */
let host: HTMLElement | null = null;
/** Scrolls to the newest text. */
let follow: (() => void) | null = null;

/**
 * Does nothing while the live text is suppressed or the phone itself records. If the page is
 * already open, it keeps its element and is only repainted and shown.
 */
export function openLive(): void {
  if (card().liveSuppressed || App.recording) return;
  if (!isOpen()) {
    host = document.createElement('div');
    host.className = 'kx-pen-live';
    screen().append(host);
    screen().dataset.recSrc = 'pen';
    document.documentElement.classList.add('is-pen-live');
  }
  paint();
  track('open_live_page');
  navigateTo('transcript');
}

/**
 * Runs on entering any view but the transcript, so it must do nothing when the page isn't open.
 * The scroller is dropped with the element it was made for; otherwise the next opening would
 * scroll a removed one.
 */
function close(): void {
  if (!isOpen()) return;
  delete screen().dataset.recSrc;
  delete screen().dataset.live;
  document.documentElement.classList.remove('is-pen-live');
  host?.remove();
  host = follow = null;
}

export function installLiveView(): void {
  on('card-changed', () => host && paint());
  on('view-entered', ({ view }) => view !== 'transcript' && close());
  on('recording-changed', ({ recording }) => recording && close());
}

function paint(): void {
  const { realtimeName, realtimeReceived, paired, transErr, liveErr } = card();
  const streams = realtimeName !== '';
  const hasCaptions = settings.captions();
  const subtitles = settings.subtitles();
  screen().dataset.live = streams ? 'live' : 'ended';
  // A failed translation hides an error of the captions, as there is room for one message.
  const error = transErr || (liveErr && `${liveErr} · 文字已保留`);
  const hint = error || (streams ? '在卡片上按键结束 · 断开不丢已出文字' : '录完自动同步到手机，不用手动导入');
  render(
    html`
      <header class="kx-s11-head">
        <button type="button" class="icon-button" aria-label="返回，卡片继续录音" @click=${() => navigateBack('rec')}>${icon('back')}</button>
        <div class="head-text">
          <span class="kx-s11-live-state">${told(streams ? '录音中' : '已结束')}</span>
          <h2 class="kx-s11-record-title">${paired?.name || UNNAMED}</h2>
        </div>
      </header>
      <time class="phone-rectimer">${mmss(streamedMs(realtimeReceived))}</time>
      <div class="kx-pen-live-wave" aria-hidden="true"></div>
      ${hasCaptions
        ? html`<div id="kx-pen-live-chip" class="kx-pen-live-chips">
            <button type="button" class="chip kx-langsel" @click=${chooseSubtitles}>
              字幕 ${subtitles ? languageName(subtitles) : '关'}${iconInText('expand')}
            </button>
          </div>`
        : nothing}
      <div class="phone-transcript"><div class="kx-pen-live-text">${hasCaptions ? text(streams) : wait('实时转写已关闭')}</div></div>
      <p class="consent">录制他人语音请先征得对方同意</p>
      <p id="kx-pen-live-foot" class="kx-pen-live-foot">${hasCaptions ? told(hint) : '在「转写与翻译」中开启'}</p>
    `,
    host!,
  );
  // Only after the first render does the text element exist. Later paints reuse it, and so its
  // scroller.
  follow ??= followNewest($('.kx-pen-live-text', host!)!);
  follow();
}

const wait = (message: string) => html`<span class="kx-pen-live-wait">${message}</span>`;

/** Speakers may change the language: each paragraph has its own. */
const langOf = (spoken: string) => detectLanguage(spoken) || nothing;
const paragraph = (spoken: string) => html`<p lang=${langOf(spoken)}>${spoken}</p>`;

/**
 * A chosen language isn't enough for the subtitle layout: until the first pair or partial
 * translation arrives, the captions are shown.
 */
function text(streams: boolean): TemplateResult {
  const { liveFinal, livePartial, transPairs, transPartial, transErr } = card();
  const caret = streams ? html`<i class="kx-pen-live-cur"></i>` : nothing;
  const language = settings.subtitles();
  if (language && (transPairs.length > 0 || transPartial)) {
    const translation = (trg: string) => html`<p class="kx-pen-live-trg" lang=${language}>${trg}</p>`;
    // Without a translation, the sentence under way comes from the captions.
    const shown = transErr ? [...transPairs, { src: livePartial, trg: '' }] : transPairs;
    // The pairs are rebuilt as new objects with each update, so the guard compares their strings.
    // An unchanged pair is neither rendered nor has its language detected again.
    const pairs = shown.map(({ src, trg }) =>
      guard([src, trg], () => html`${src ? paragraph(src) : nothing}${trg ? translation(trg) : nothing}`));
    const partial = html`<p class="kx-pen-live-trg kx-pen-live-p" lang=${language}>${transPartial}${caret}</p>`;
    // The caret stands at the end of the partial translation, or by itself after the pairs when
    // there is none.
    return html`${pairs}${transPartial ? partial : caret}`;
  }
  if (liveText()) {
    const paragraphs = paragraphsOf(liveFinal);
    // The last paragraph may still grow: the sentence under way is appended to it, and its
    // language is detected from both together. The paragraphs before it are guarded by their text.
    const last = paragraphs.pop();
    const finished = paragraphs.map((spoken) => guard([spoken], () => paragraph(spoken)));
    const partial = html`<span class="kx-pen-live-p">${livePartial}</span>`;
    return html`${finished}<p lang=${langOf(last + livePartial)}>${last}${partial}${caret}</p>`;
  }
  return wait(streams ? '正在听…' : '这段没有实时文字');
}
