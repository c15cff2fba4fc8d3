import { html } from 'lit-html';
import { icon } from './icons';

/** Stands in for what is being read. */
export const awaited = (text = '加载中…') => html`<p class="state">${text}</p>`;

/** Stands in for what couldn't be read, with the way to read it again. */
export const unread = (again: () => void, text = '加载失败', hint = '') =>
  html`<div class="state">${icon('warning')}<strong>${text}</strong>${hint && html`<span>${hint}</span>`}<button type="button" class="button primary" @click=${again}>重试</button></div>`;
