/*
 * Draws the button for a language pair and opens the sheets in which languages, voice and speed
 * are chosen. A picked language goes back to the caller through `onPick`. Voice and speed go into
 * the shared talk settings at each tap, so `onDone` only tells the caller that the user has
 * pressed the last button; closing the sheet in another way keeps the choices too.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon } from '../core';
import { openSheet } from '../core/ui/sheet';
import { openChoiceSheet, type ChoiceItem } from '../core/ui/choice-sheet';
import { segments } from '../core/ui/segments';
import { stopReading, readAloud } from './aloud/reading';
import { AUTOMATIC, languageOf, talkLanguages } from './languages';
import { changeTalkConfig, currentVoice, talkConfig, VOICES } from './settings';
import '../core/ui/desk.css';
import './translation.css';

/**
 * The button shows just the short names and an arrow, so the label spells out the pair for screen
 * readers.
 */
export function pairPill(from: string, to: string, choose: () => void): TemplateResult {
  const [source, target] = [languageOf(from), languageOf(to)];
  const label = `语言：${source.nm} 译成 ${target.nm}（${source.short} ${target.short}）`;
  return html`<button type="button" class="chip od-lp" aria-label=${label} @click=${choose}>
    ${source.short}${icon('forward')}${target.short}
  </button>`;
}

interface LanguageQuestion {
  title: string;
  sub?: string;
  current: string;
  /** Offers automatic detection. */
  auto?: boolean;
}

export function pickLanguage({ title, sub, current, auto }: LanguageQuestion, onPick: (code: string) => void): void {
  const offered = auto ? [AUTOMATIC, ...talkLanguages] : talkLanguages;
  openChoiceSheet({ title, sub, items: offered.map(({ v, nm }): ChoiceItem<string> => ({ v, nm, on: v === current })), onPick });
}

/**
 * Written as `String` writes numbers, since the current speed is passed in that form: 1 gives '1',
 * which '1.0' wouldn't match.
 */
const SPEEDS = ['0.8', '1', '1.2'].map((speed) => [speed, `${speed}x`] as const);

/** Voice and speed of spoken translations. Each tap on a voice plays a sample. */
export function pickVoice(onDone: () => void = () => undefined): void {
  // Opens empty, because `paint` needs the sheet to draw into. Closing it stops a sample that is
  // still playing.
  const sheet = openSheet({ title: '译文音色', sub: '对话与同传的语音播报 · 点击试听', onClose: stopReading }, '');
  // The setting changes first: `paint` reads voice and speed back from the settings to mark the
  // chosen ones.
  const choose = (change: Partial<typeof talkConfig>) => {
    changeTalkConfig(change);
    paint();
  };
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
        ${segments('播报语速', SPEEDS, String(talkConfig.speed), (speed) => choose({ speed: Number(speed) }))}
      </div>
      <button type="button" class="button primary wide" @click=${() => {
        sheet.close();
        onDone();
      }}>完成</button>
    `);
  paint();
}
