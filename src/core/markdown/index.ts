import { html, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { publish } from '../app';
import './markdown.css';
import { renderMarkdown } from './render';

declare global {
  interface Window {
    /** Returns markup for an element with class `kx-md`. */
    kxRenderMarkdown: typeof renderMarkdown;
  }
}

/** Markdown in a template. An unchanged source isn't rendered again, so the user's selection stays. */
export function markdown(source: string | undefined): TemplateResult {
  return html`<div class="kx-md" .innerHTML=${guard([source], () => renderMarkdown(source))}></div>`;
}

export function installMarkdown(): void {
  publish({ kxRenderMarkdown: renderMarkdown });
}
