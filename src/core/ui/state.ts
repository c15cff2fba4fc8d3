import { html } from 'lit-html';
import { icon } from './icons';

/** Placeholder for content that is being loaded. */
export const awaited = (text = '加载中…') => html`<p class="state">${text}</p>`;

/** Placeholder for content that failed to load, with a retry button. */
export const unread = (again: () => void, text = '加载失败', hint = '') =>
  html`<div class="state">
    ${icon('warning')}<strong>${text}</strong>${hint && html`<span>${hint}</span>`}
    <button type="button" class="button primary" @click=${again}>重试</button>
  </div>`;
