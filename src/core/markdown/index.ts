import { html, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { publish } from '../app';
import './markdown.css';
import { renderMarkdown } from './render';

declare global {
  interface Window {
    /** Gives markup for a container of class `kx-md`. */
    kxRenderMarkdown: typeof renderMarkdown;
  }
}

/** Markdown as part of a template. Rendering again with the same source leaves what is there, selection included. */
export function markdown(source: string | undefined): TemplateResult {
  return html`<div class="kx-md" .innerHTML=${guard([source], () => renderMarkdown(source))}></div>`;
}

export function installMarkdown(): void {
  publish({ kxRenderMarkdown: renderMarkdown });
}
