/*
 * Draws the caption state into one host element, and only reads that state. The recognised text
 * comes first, or a notice when there is none and captions are unavailable; the translation
 * follows. Both are split into paragraphs by the same helper, and each draw hands the whole
 * content to lit-html again.
 */
import { html, nothing, render } from 'lit-html';
import { $$ } from '../../core';
import { keepAtNewest } from '../../core/ui/follow-newest';
import { currentRecording } from '../current';
import { paragraphsOf } from './paragraphs';
import type { CaptionState } from './state';
import './captions.css';

const UNAVAILABLE = '实时字幕暂不可用，录音结束后会完整转写';

/** Shows the recognised text and, when live interpretation runs, its translation below. */
export function drawCaptions(state: CaptionState, unavailable: boolean): void {
  const host = document.getElementById('kxStreamText');
  if (!host) return;
  const hasText = state.finalText + state.partialText !== '';
  const translated = state.translating && (state.transFinalText + state.transPartialText).trim() !== '';
  host.classList.toggle('is-bilingual', translated);
  // The notice is passed as partial text, so any recognised text replaces it, even while
  // `unavailable` is set.
  const source = hasText ? paragraphs(state.finalText, state.partialText) : paragraphs('', UNAVAILABLE);
  const translation = paragraphs(state.transFinalText, state.transPartialText);
  // The notice isn't in the recording's language, so its pane gets no lang attribute.
  const language = hasText ? currentRecording()?.language : undefined;
  render(
    [
      hasText || unavailable ? html`<div class="kx-stream-src" lang=${language || nothing}>${source}</div>` : nothing,
      translated ? html`<div class="kx-stream-trg" lang=${state.target ?? nothing}>${translation}</div>` : nothing,
    ],
    host,
  );
  // The panes exist only once render has run.
  for (const pane of $$('.kx-stream-src, .kx-stream-trg', host)) keepAtNewest(pane);
}

/** The unfinished sentence stands at the end of the last paragraph. */
function paragraphs(final: string, partial: string) {
  const texts = paragraphsOf(final);
  return texts.map(
    (text, index) => html`<p>${text ? html`<span class="final">${text}</span>` : nothing}${partial && index === texts.length - 1
        ? html`<span class="partial">${partial}</span>`
        : nothing}</p>`,
  );
}
