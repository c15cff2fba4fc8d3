/*
 * Draws the start screen of translation into the view of a visit and leads from there to text,
 * speech, photo, talk and listening. The typed text lives in the textarea, with a kept copy in
 * `typed`; the session rows live in `list`, which outlasts a visit. The pickers, the camera and
 * the list all get `paint`, which draws the whole screen from that state. The first paint has to
 * come before the kept text is put back, because it creates the field.
 */
import { html, nothing, render } from 'lit-html';
import { icon, iconInText, navigateTo, opener, type Visit } from '../../core';
import { typed } from '../../core/ui/typed';
import { grow } from '../../core/ui/growing-field';
import { unlockSound } from '../aloud/playback';
import { pairPill } from '../pickers';
import { listState, SessionList } from '../sessions/session-list';
import { textScreen, openDictation, openText } from '../text/open';
import { pickTextPair, textPair } from '../text/pair';
import { tellIfCut } from '../text/tell-if-cut';
import './home.css';

const SHOWN = 6;
/** Loads more sessions than are shown: a deleted row is replaced at once. */
const list = new SessionList(8);

/** The key of text that is typed here and not translated yet. */
const NOT_SENT = 'text begun';

/**
 * Loads the photo module on demand. This screen passes `list.load` to run after a save, and
 * `paint` for closing, since text and photo share the language pair that the pill shows.
 */
const openCamera: (saved: () => void, onClose: () => void) => void = opener(() => import('../photo').then(({ openPhoto }) => openPhoto));

/** The first screen of the translation tab: all ways to translate, and the latest translations. */
export function enter(visit: Visit): void {
  const { view, signal } = visit;
  const translate = () => {
    const field = view.querySelector<HTMLTextAreaElement>('#od-home-text')!;
    // With an empty field, a text that still waits for its translation is shown again.
    openText(field.value.trim() || textScreen.untranslated);
    // The template binds no value to the textarea, so a repaint never empties it: that is done by
    // hand. The kept copy must go too, or the next visit would bring back a text that was already
    // sent.
    field.value = '';
    typed.forget(NOT_SENT);
    field.style.height = '';
  };
  const type = (event: Event) => {
    typed.keep(NOT_SENT)(event);
    grow(event.target as HTMLElement);
  };
  // Runs while painting and only returns the click handler.
  const start = (target: string) => () => {
    // Browsers unlock sound only during a touch.
    unlockSound();
    navigateTo(target);
  };

  // A list, picker or camera may call this after the visit has ended; then nothing is drawn.
  function paint(): void {
    if (signal.aborted) return;
    // The microphone starts on `pointerdown`. A keyboard or screen reader sends a click with
    // `detail` 0 instead, which opens the text screen; the click after a finger has a higher
    // `detail` and is ignored.
    render(
      html`<div id="od-talk-root" class="od-talk-root od-scr">
        <div class="od-txtin od-home-in">
          <textarea id="od-home-text" rows="2" maxlength="5000" placeholder="输入文字，立即翻译…" aria-label="要翻译的文字"
            @input=${type} @paste=${tellIfCut}></textarea>
          <div class="od-txtools">
            ${pairPill(textPair.sl, textPair.tl, () => pickTextPair('文本/拍照共用 · 支持自动检测', paint))}
            <span class="od-home-keys">
              <button type="button" class="icon-button od-hold" aria-label="语音输入"
                @pointerdown=${openDictation} @contextmenu=${(event: Event) => event.preventDefault()}
                @click=${({ detail }: MouseEvent) => detail === 0 && openText(textScreen.untranslated)}>${icon('microphone')}</button>
              <button type="button" class="icon-button" aria-label="拍照翻译" @click=${() => openCamera(list.load, paint)}>${icon('camera')}</button>
              <button type="button" class="icon-button primary od-send" aria-label="翻译输入文字" @click=${translate}>${icon('send')}</button>
            </span>
          </div>
        </div>
        <div class="od-modes">
          <button type="button" class="card" @click=${start('talk-live')}>${icon('chat')}<b>对话翻译</b><small>按住说话 · 双向</small></button>
          <button type="button" class="card" @click=${start('talk-listen')}>${icon('headset')}<b>同声传译</b><small>讲座 · 会议</small></button>
        </div>
        <div class="desk-head"><h3>翻译记录</h3>
          <button type="button" @click=${() => navigateTo('talk-records')}>查看全部${iconInText('forward')}</button></div>
        ${list.filters()}
        <div id="od-home-recent" class="od-scroll">
          ${listState(list, list.isFiltered ? '该分类暂无记录' : html`<strong>还没有翻译记录</strong><span>从上方选择对话 / 同传 / 文本开始</span>`)}
          ${list.items?.length ? html`<div class="od-sessions">${list.rows(list.items.slice(0, SHOWN))}</div>` : nothing}
        </div>
      </div>`,
      view,
    );
  }

  paint();
  typed.showIn(view.querySelector<HTMLTextAreaElement>('#od-home-text')!, NOT_SENT, signal);
  list.show(paint, visit);
}
