/*
 * Builds the pieces of user interface in which languages, voice, speed and sound output are
 * chosen. The sheets for voice and output open empty and are filled by their first `paint`. A tap
 * writes its change with `changeTalkConfig` and paints again from the settings, so the sheets keep
 * no copy of a choice that could differ from them. Closing either sheet stops what is being read
 * aloud.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, openChoiceSheet, openSheet, type ChoiceItem } from '../core';
import { stopReading, readAloud } from './aloud/reading';
import { AUTOMATIC, languageOf, talkLanguages } from './languages';
import { changeTalkConfig, currentVoice, talkConfig, VOICES } from './settings';
import './parts.css';

export function pairPill(from: string, to: string, choose: () => void): TemplateResult {
  const [source, target] = [languageOf(from), languageOf(to)];
  return html`<button type="button" class="chip od-lp" aria-label="语言：${source.nm} 译成 ${target.nm}" @click=${choose}>
    ${source.short}${icon('forward')}${target.short}
  </button>`;
}

export interface LanguageQuestion {
  title: string;
  sub?: string;
  current: string;
  /** The service may find the language out by itself. */
  auto?: boolean;
}

/**
 * With `auto`, automatic detection leads the list. A `current` that is not among the offered codes
 * leaves the list without a mark.
 */
export function pickLanguage({ title, sub, current, auto }: LanguageQuestion, onPick: (code: string) => void): void {
  const offered = auto ? [AUTOMATIC, ...talkLanguages] : talkLanguages;
  openChoiceSheet({ title, sub, items: offered.map(({ v, nm }): ChoiceItem<string> => ({ v, nm, on: v === current })), onPick });
}

/**
 * Compared with the stored speed by `===`, so a stored value other than these three marks no
 * button.
 */
const SPEEDS = [0.8, 1, 1.2];

/** The voice and the speed of spoken translations; each tap on a voice lets it speak. */
export function pickVoice(onDone: () => void = () => undefined): void {
  // Opened before its content exists, because `paint` needs the sheet to update and the last
  // button needs it to close.
  const sheet = openSheet({ title: '译文音色', sub: '对话与同传的语音播报 · 点击试听', onClose: stopReading }, '');
  // Writes before it paints, since the marks are read from the settings.
  const choose = (change: Partial<typeof talkConfig>) => {
    changeTalkConfig(change);
    paint();
  };
  // The tapped voice hands its own `tts` to `readAloud`, so the sample is spoken in the voice just
  // chosen. `onDone` runs from the last button; closing the sheet in another way just stops the
  // sample.
  const paint = () =>
    sheet.update(html`
      <div class="od-choices" role="radiogroup" aria-label="音色">
        ${VOICES.map(({ v, nm, sub, tts, sample }) => {
          const on = currentVoice().v === v;
          return html`<button type="button" class="od-choice" role="radio" aria-checked=${on} @click=${() => {
            choose({ voice: v });
            void readAloud(sample, { voice: tts });
          }}>
            ${icon('play')}<span>${nm}<small>${sub}</small></span>${on ? icon('check') : nothing}
          </button>`;
        })}
      </div>
      <div class="od-choices-row"><span class="sl">播报语速</span>
        <span class="od-seg" role="radiogroup" aria-label="播报语速">
          ${SPEEDS.map((speed) => html`<button type="button" role="radio" aria-checked=${talkConfig.speed === speed} @click=${() => choose({ speed })}>${speed}x</button>`)}
        </span>
      </div>
      <button type="button" class="button primary wide" @click=${() => {
        sheet.close();
        onDone();
      }}>完成</button>
    `);
  paint();
}

/** Where the voice comes out, shared by the conversation and by what is read aloud of texts. */
export async function outputSheet(findHeadset: () => Promise<string>): Promise<void> {
  // Asked once, before the sheet opens. A headset connected or removed while the sheet is open
  // does not change what it shows.
  const headset = await findHeadset();
  const sheet = openSheet({ title: '耳机与输出', sub: '对话翻译 · 文本朗读 共用此配置', onClose: stopReading }, '');
  // `currentTarget` is the button itself, and it has to be read while the event is being handled.
  const test = ({ currentTarget }: Event) =>
    void readAloud('试音：如果你能听到这句话，说明耳机输出正常。', { control: currentTarget as HTMLElement });
  const paint = () =>
    sheet.update(html`
      <div class="od-device">
        ${icon('headset')}<span><b>${headset || '未连接耳机'}</b><small>${headset ? '已连接 · 音频跟随设备' : '连接后对方的话将从耳机播报'}</small></span>
        ${headset ? html`<button type="button" class="chip accent" @click=${test}>试音</button>` : nothing}
      </div>
      <div class="od-choices-row"><span class="sl">音频跟随设备<small>连耳机=对方的话进耳机；未连=外放</small></span><span class="chip">自动</span></div>
      <button type="button" class="od-choices-row" role="switch" aria-checked=${talkConfig.subOnly} @click=${() => {
        changeTalkConfig({ subOnly: !talkConfig.subOnly });
        paint();
      }}><span class="sl">仅字幕模式<small>全程不出声，双方看屏</small></span><span class="switch"></span></button>
      <p class="od-foot">音色 / 语速 / 存档默认见 我的 › 翻译设置</p>
      <button type="button" class="button primary wide" @click=${sheet.close}>完成</button>
    `);
  paint();
}
