/*
 * Holds a single search in a module variable and draws its row. Typing replaces the search and
 * repaints; the matches are found only during that repaint, when `searchIn` sees that the sources
 * differ. Stepping and tapping a sentence move the place to which the end of the search will
 * scroll.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { $, icon, type Recording } from '../../core';
import { isForInputMethod } from '../../core/ui/input-method';
import { told } from '../../core/ui/told';
import { translatedSentences } from '../language/apply-translation';
import { findSentences, segmentsOf, type Turn } from '../content/turns';
import { speakerName } from '../content/speakers';
import { repaint } from '../shown';
import { drawSentence } from './lazy-blocks';
import { readScrollPosition, restoreScrollPosition, type ScrollPosition } from './scroll-position';

// Search within a transcript. Only matching sentences are listed. Clearing the search scrolls to the last chosen one, or back
// to where the reader was.

interface Search {
  recordId: string;
  /** The text in the field, untrimmed. */
  text: string;
  query: string;
  /** The data in which `found` was found. They change when the transcript is corrected or translated. */
  sources: unknown[];
  /**
   * Each match is a turn, and its first sentence is the one scrolled to.
   */
  found: Turn[];
  /** The index of the selected match; -1 before the first step. */
  at: number;
  /** Where the whole transcript is shown again after the search. */
  end?: ScrollPosition;
}

const none: Search = { recordId: '', text: '', query: '', sources: [], found: [], at: -1 };
let search = none;

export function searchIn(record: Recording): Search {
  if (search.recordId !== record.id) return none;
  const translated = translatedSentences(record);
  const sources = [record.segments, record.transcript, record.metadata?.speaker_names, translated];
  // Compared by identity: a change made inside one of these objects would go unnoticed. A new
  // search starts with no sources, so its first drawing fills `found`.
  if (sources.some((source, index) => source !== search.sources[index])) {
    const found = findSentences(segmentsOf(record).segments, search.query, (label) => speakerName(record, label), translated);
    // Keeps the selection within a shorter list: with `at` 4 and 3 matches left it becomes 2, and
    // with none left -1.
    search = { ...search, sources, found, at: Math.min(search.at, found.length - 1) };
  }
  return search;
}

/**
 * Neither repaints nor scrolls back, so a caller can lead the reader elsewhere.
 */
export function endSearch(): void {
  search = none;
}

function searchFor(record: Recording, text: string): void {
  const query = text.trim();
  const body = $('.kx-zdt-scr')!;
  // Must be read before the repaint, while the whole transcript is on screen. Later keystrokes
  // keep the first value, because the body then shows matches only.
  const { end = readScrollPosition(body) } = search;
  search = query ? { ...none, recordId: record.id, text, query, end } : none;
  repaint();
  if (query) body.scrollTop = 0;
  else restoreScrollPosition(end, body);
}

/** The end of the search will lead to this sentence. */
export function endSearchAt(sentence: number): void {
  // Without a query, `search` may be the shared `none`, and an `end` written there would be taken
  // for the reader's position by the next search.
  if (search.query) search.end = { sentence, top: $('.kx-zdt-scr')!.clientHeight / 3 };
}

function step(by: 1 | -1): void {
  const { length } = search.found;
  if (length === 0) return;
  // Wraps around at both ends. Stepping back before any selection needs its own case: with 5
  // matches, (-1 - 1 + 5) % 5 would give 3 instead of the last, 4.
  search.at = search.at < 0 && by < 0 ? length - 1 : (search.at + by + length) % length;
  // The new `at` makes the transcript redraw with empty blocks, so the sentence is drawn and
  // scrolled to only afterwards.
  repaint();
  const { index } = search.found[search.at]!.sentences[0]!;
  drawSentence(index)?.scrollIntoView({ block: 'center', behavior: 'smooth' });
  endSearchAt(index);
}

export function searchRow(record: Recording): TemplateResult {
  const { text, query, found, at } = searchIn(record);
  const type = (event: Event) => searchFor(record, (event.target as HTMLInputElement).value);
  const clear = (event: Event) => {
    // Looked up first: the repaint removes the clear button, and from a detached button the row
    // can't be reached.
    const row = (event.target as Element).closest<HTMLElement>('.z-srch')!;
    searchFor(record, '');
    $('input', row)!.focus({ preventScroll: true });
  };
  const press = (event: KeyboardEvent) => {
    // Enter may confirm a composed word here, and must not step to the next match.
    if (isForInputMethod(event)) return;
    if (event.key === 'Enter') {
      event.preventDefault();
      step(event.shiftKey ? -1 : 1);
    }
    if (event.key === 'Escape') clear(event);
  };
  return html`<div class="z-srch" role="search">
    ${icon('search')}
    <input
      type="search"
      data-zdt-search
      placeholder="搜索转写"
      aria-label="搜索转写"
      autocomplete="off"
      enterkeyhint="next"
      .value=${live(text)}
      @input=${type}
      @keydown=${press}
    />
    ${query
      ? html`<span class="z-srch-count" data-zdt-search-count>${told(at < 0 ? `${found.length}条` : `${at + 1}/${found.length}`)}</span>
          <button type="button" data-zdt-search-prev aria-label="上一个" @click=${() => step(-1)}>${icon('up')}</button>
          <button type="button" data-zdt-search-next aria-label="下一个" @click=${() => step(1)}>${icon('down')}</button>
          <button type="button" data-zdt-search-clear aria-label="清除" @click=${clear}>${icon('close')}</button>`
      : nothing}
  </div>`;
}
