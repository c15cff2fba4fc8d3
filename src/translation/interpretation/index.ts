import { html, render } from 'lit-html';
import { $, icon, on, publish, toast, viewElement } from '../../core';
import { openChoiceSheet } from '../../core/ui/choice-sheet';
import { languageItems } from '../../core/ui/language-items';
import { languageName, offeredLanguages } from '../../core/ui/languages';
import { loadItem, saveItem } from '../../net';
import { captions, currentRecording } from '../../recording';
import type { Pcm } from '../../core/media';
import { chineseName, chineseShort } from '../languages';
import { odJoinSeg } from '../../core/speech/join-segments';
import { Interpreter } from '../speech/interpreter';
import { to16k } from '../speech/resample';
import { detectLanguage, fastLanguage } from './detect-language';
import { voteOn, type LanguageVotes } from './language-votes';

// Translates the captions of a recording. The user chooses the target language; the source is detected. It uses the audio that
// the captions capture, so that a fault here never disturbs the recording.

declare global {
  interface Window {
    /** The detected language of the last recording, with its votes. */
    __kxAstLid?: LanguageVotes;
    __kxLidDetect: typeof detectLanguage;
    __kxLidFast: typeof fastLanguage;
  }
}

const LAST_LANGUAGE = 'kx_ast_lang';
const LOOK_MS = 1000;

const COMMON: { [code: string]: string } = { zh: '自动识别对方语言 · 出中文字幕（推荐）', en: '出英文字幕', ja: '出日语字幕' };

/** The interpretation of one recording. Off until the user chooses a language. */
class Interpretation {
  private readonly scope = new AbortController();
  private readonly found: LanguageVotes = { last: 0, votes: [], src: '' };
  private readonly chip = document.createElement('div');
  private target = '';
  private source = '';
  /** Aborts when the user switches the interpretation off. */
  private stream = new AbortController();
  private interpreter: Interpreter | undefined;

  constructor() {
    window.__kxAstLid = this.found;
    this.chip.className = 'kx-ast-chip';
    const timer = setInterval(() => this.look(), LOOK_MS);
    this.scope.signal.addEventListener('abort', () => clearInterval(timer));
    this.paint();
  }

  end(): void {
    this.scope.abort();
    this.close();
    this.chip.remove();
  }

  private look(): void {
    this.showChip();
    const { finalText, partialText } = captions._state;
    const language = voteOn(this.found, finalText, partialText);
    if (!language) return;
    const recording = currentRecording();
    if (recording) recording.language = language;
    if (this.target && language !== this.source && language !== this.target) {
      this.open(this.target);
      toast(`检测到讲${chineseName(language)}，同传已自动切向`);
    }
    this.paint();
  }

  /** The detected language; before that, English for a Chinese reader and Chinese for others. */
  private sourceFor(target: string): string {
    const { src } = this.found;
    if (src && src !== target) return src;
    return target === 'zh' ? 'en' : 'zh';
  }

  private choose(language: string): void {
    if (language === this.target) return;
    if (language) {
      saveItem(LAST_LANGUAGE, language);
      this.open(language);
    } else {
      this.close();
      Object.assign(captions._state, { translating: false, transFinalText: '', transPartialText: '' });
      captions.repaint();
    }
    this.paint();
  }

  private open(target: string): void {
    const earlier = this.interpreter;
    if (!earlier) this.stream = new AbortController();
    const state = captions._state;
    this.target = target;
    this.source = this.sourceFor(target);
    Object.assign(state, { translating: true, target, transPartialText: '' });
    this.interpreter = new Interpreter({ from: this.source, to: target }, {
      onSource: (text, final) => captions.acceptSourceFallback(text, final),
      onTranslated: (text) => (state.transFinalText = odJoinSeg(state.transFinalText, text)),
      onText: () => {
        state.transPartialText = this.interpreter?.subtitles.live.dst ?? '';
        captions.repaint();
      },
      onComplaint: () => this.giveUp(),
    }, this.stream.signal, earlier?.passOn());
    if (earlier) return;
    const hear = (frame: Pcm, sampleRate: number) => this.interpreter?.send(to16k(frame, sampleRate));
    if (!captions.listen(hear, this.stream.signal)) this.giveUp();
  }

  /** Tells the service that no more audio comes, without waiting for the last texts. */
  private close(): void {
    this.target = '';
    void this.interpreter?.finish(0, 0);
    this.stream.abort();
    this.interpreter = undefined;
  }

  private giveUp(): void {
    this.choose('');
    toast('同传暂不可用，已恢复纯转写');
  }

  private label(): string {
    if (!this.target) return '同传 · 关';
    return this.found.src ? `同传 · ${chineseShort(this.source)} → ${chineseShort(this.target)}` : `同传 · ${languageName(this.target)}`;
  }

  private paint(): void {
    const classes = `chip kx-langsel ${this.target ? 'accent on' : ''}`;
    render(html`<button type="button" class=${classes} @click=${() => this.ask()}>${icon('globe')}${this.label()}</button>`, this.chip);
    this.showChip();
  }

  /** The head of the recording screen may have been drawn anew, without the chip. */
  private showChip(): void {
    if (!this.chip.isConnected) $('.kx-s11-head', viewElement('transcript'))?.append(this.chip);
  }

  private ask(): void {
    const last = loadItem(LAST_LANGUAGE);
    const items = languageItems(this.target, ({ code, zhName }) => {
      const remark = code === last && code !== this.target ? '上次使用' : '';
      return [COMMON[code] ?? zhName, remark].filter(Boolean).join(' · ');
    });
    const { close } = openChoiceSheet({
      icon: 'interpret',
      title: '实时同传',
      sub: `自动识别对方语言（${offeredLanguages.length} 种）· 仅对之后的语音生效`,
      items: [{ v: '', nm: '关', on: !this.target }, ...items],
      onPick: (language) => this.choose(language),
    });
    // The recording may be ended in the notification of the shell.
    this.scope.signal.addEventListener('abort', close, { once: true });
  }
}

export function installInterpretation(): void {
  publish({ __kxLidDetect: detectLanguage, __kxLidFast: fastLanguage });
  let current: Interpretation | undefined;
  const end = () => {
    current?.end();
    current = undefined;
  };
  const begin = () => {
    end();
    current = new Interpretation();
  };
  on('captions-started', begin);
  on('captions-stopping', end);
  // A recording may have begun before this module was loaded.
  if (currentRecording()) begin();
}
