import { html } from 'lit-html';
import { icon } from './icons';

/** Placeholder for content that is being loaded. When an error leaves it on a screen, `core/places/unshown.ts` offers a retry. */
export const awaited = (text = '加载中…', look = 'state') => html`<p class=${look} data-awaited>${text}</p>`;

/** Placeholder for content that failed to load, with a retry button. */
export const unread = (again: () => void, text = '加载失败', hint = '') =>
  html`<div class="state">
    ${icon('warning')}<strong>${text}</strong>${hint && html`<span>${hint}</span>`}
    <button type="button" class="button primary" @click=${again}>重试</button>
  </div>`;
