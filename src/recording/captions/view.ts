import { html, nothing, render } from 'lit-html';
import { $, followNewest } from '../../core';
import type { CaptionState } from './state';
import './captions.css';

const UNAVAILABLE = '实时字幕暂不可用，录音结束后会完整转写';

interface Pane {
  element: HTMLElement;
  follow(): void;
}

const panes = new WeakMap<HTMLElement, Pane>();

/** Shows the recognised text and, beside it, its translation. Warnings in the same host are left alone. */
export function drawCaptions(state: CaptionState, unavailable: boolean): void {
  const host = document.getElementById('kxStreamText');
  if (!host) return;
  const translated = translationWanted() && (state.transFinalText + state.transPartialText).trim() !== '';
  host.classList.toggle('is-bilingual', translated);
  drawPane(host, 'kx-stream-src', state.finalText, state.partialText, unavailable && !state.finalText);
  drawPane(host, 'kx-stream-trg', translated ? state.transFinalText : '', translated ? state.transPartialText : '');
}

function drawPane(host: HTMLElement, name: string, final: string, partial: string, unavailable = false): void {
  const { element, follow } = paneOf(host, name);
  render(
    unavailable
      ? html`<span class="partial">${UNAVAILABLE}</span>`
      : html`${final ? html`<span class="final">${final}</span>` : nothing}${partial ? html`<span class="partial">${partial}</span>` : nothing}`,
    element,
  );
  follow();
}

function paneOf(host: HTMLElement, name: string): Pane {
  let element = $(`.${name}`, host);
  if (!element) {
    element = document.createElement('div');
    element.className = name;
    host.append(element);
  }
  const known = panes.get(element);
  if (known) return known;
  const pane = { element, follow: followNewest(element) };
  panes.set(element, pane);
  return pane;
}

/** Live interpretation says in its own control which language it translates into. */
function translationWanted(): boolean {
  const chosen = (id: string) => (document.getElementById(id) as HTMLSelectElement | null)?.value;
  const target = chosen('kxOrbTargetLang') || 'off';
  return target !== 'off' && target !== (chosen('kxOrbSourceLang') || 'zh');
}
