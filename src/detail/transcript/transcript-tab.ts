import { html, nothing, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { $, icon, type Recording } from '../../core';
import { splitAtMatches } from '../../core/text/marked-text';
import { languageChip } from '../language/language-chip';
import { translatedSentences } from '../language/apply-translation';
import { isTranslated, languageOf, spokenLanguage } from '../language/languages';
import { player } from '../player';
import { qualityNote } from '../quality-note';
import { hasAudio } from '../content/minutes';
import { initialOf, speakerName, separatedVoices, speakerOrder, speakersOf, toneOf } from '../content/speakers';
import { segmentsOf, turnsOf, type Sentence, type Turn } from '../content/turns';
import { endSearchAt, searchIn, searchRow } from './search';
import { lazyBlocks } from './lazy-blocks';
import { openSpeakerNames } from './speaker-names';
import './transcript.css';

export function transcriptTab(record: Recording): TemplateResult {
  const { segments, areCaptions } = segmentsOf(record);
  const translated = translatedSentences(record);
  const languages = { spoken: spokenLanguage(record), read: languageOf(record, 'transcript') };
  const { query, found, at } = searchIn(record);
  // Captions aren't translated, but the minutes may be: the choice of the original must stay available.
  const hasLanguages = (segments.length > 0 && !areCaptions) || isTranslated(record, 'transcript');
  // Redrawing thousands of sentences takes long: it happens only when these parts have changed.
  const parts = [record.segments, record.transcript, record.metadata?.speaker_names, translated, found, at];
  return html`
    <div class="kx-zdt-langbar">${searchRow(record)}${hasLanguages && !query ? languageChip(record, 'transcript') : nothing}</div>
    ${segments.length ? qualityNote(record, 'transcript') : nothing}
    ${voicesCard(record)}
    <div class="kx-zdt-segwrap ${hasAudio(record) ? 'playable' : ''}" @click=${(event: Event) => choose(event, record)}>
      ${guard(parts, () => {
        if (segments.length === 0) return html`<p class="z-empty">暂无转写内容</p>`;
        const order = speakerOrder(segments);
        const turns = query ? found : turnsOf(segments);
        const view = (turn: Turn, index: number) =>
          turnView(
            turn,
            { query, translated, languages },
            index === at,
            areCaptions ? undefined : { name: speakerName(record, turn.label), tone: toneOf(order.get(turn.label)!) },
          );
        return lazyBlocks(
          turns.map((turn, index) => ({ from: turn.sentences[0]!.index, likelyHeight: likelyHeight(turn), draw: () => view(turn, index) })),
        );
      })}
    </div>
  `;
}

/** How the sentences are displayed. */
interface Display {
  query: string;
  /** A translation of each sentence, shown below it. */
  translated?: string[];
  languages: { spoken: string; read: string };
}

function likelyHeight({ sentences }: Turn): number {
  const characters = sentences.reduce((sum, { text }) => sum + text.length, 0);
  return 50 + Math.ceil(characters / 18.6) * 30;
}

/**
 * Thousands of these are drawn, and each node costs time. So texts are set as properties, which need no marker nodes, and
 * no white space stands between the tags.
 */
function turnView(turn: Turn, display: Display, isCurrent: boolean, speaker?: { name: string; tone: string }): TemplateResult {
  const current = isCurrent ? 'kx-zsrch-current' : '';
  const text = paragraph(turn.sentences, display);
  if (!speaker) {
    const heading = html`<p class="h"><b>实时转写稿</b><span class="t">未分段 · 录音时逐句识别</span></p>`;
    return html`<section class="turn captions ${current}">${heading}${text}</section>`;
  }
  const { name, tone } = speaker;
  const begin = turn.sentences[0]?.second ?? nothing;
  return html`<section class="turn ${current}"><span
    class="z-av ${tone}" aria-hidden="true" .textContent=${initialOf(name)}></span><p class="h"><b
    .textContent=${name}></b><button type="button" class="t" data-seek=${begin} .textContent=${turn.time}></button></p>${text}</section>`;
}

/** Built without a template: one for each of thousands of sentences would take four times as many nodes. */
function paragraph(sentences: Sentence[], { query, translated, languages }: Display): HTMLElement {
  const element = document.createElement('p');
  element.lang = languages.spoken;
  element.className = translated ? 'x bilingual' : 'x';
  for (const { index, text, second } of sentences) {
    const add = (className: string, words: string) => {
      const line = document.createElement('span');
      line.className = className;
      if (second !== undefined) line.dataset.seek = String(second);
      line.append(...marked(words, query));
      element.append(line);
      return line;
    };
    add('z-spk', needsSpace(text) ? `${text} ` : text).dataset.i = String(index);
    if (translated?.[index]) add('kx-tx-tr', translated[index]).lang = languages.read;
  }
  return element;
}

function marked(text: string, query: string): (string | HTMLElement)[] {
  return splitAtMatches(text, query).map((piece, place) => {
    if (place % 2 === 0) return piece;
    const mark = document.createElement('mark');
    mark.textContent = piece;
    return mark;
  });
}

/** True if the sentence ends in a script that puts spaces between sentences. */
function needsSpace(text: string): boolean {
  return /[!-~\u00c0-\u024f\u0400-\u04ff]$/.test(text);
}

/** Moves playback to the tapped sentence; a paused recording stays paused. A search ends at the sentence. */
function choose(event: Event, record: Recording): void {
  if (getSelection()?.isCollapsed === false) return;
  const target = event.target as Element;
  const second = target.closest<HTMLElement>('[data-seek]')?.dataset.seek;
  if (second && hasAudio(record)) player.seek(record, Number(second));
  const turn = target.closest<HTMLElement>('.turn');
  if (turn) endSearchAt(Number($('[data-i]', turn)!.dataset.i));
}

function voicesCard(record: Recording): TemplateResult | typeof nothing {
  const voices = separatedVoices(record);
  if (!voices) return nothing;
  const [first] = speakersOf(record);
  return html`<div class="kx-diar-card">
    ${icon('person')}
    <p>已自动分离 <b>${voices} 位说话人</b>${first?.share ? ` · ${speakerName(record, first.label)} 占 ${first.share}%` : nothing}</p>
    <button type="button" class="button quiet" data-kx-diar-rename @click=${() => openSpeakerNames(record)}>改名</button>
  </div>`;
}
