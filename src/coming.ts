import { html, render } from 'lit-html';
import { icon, type Visit } from './core';

/** The screen of a view that has none yet. */
export function enter({ view }: Visit): void {
  render(html`<div class="state">${icon('clock')}<strong>这个页面还没有开放</strong><span>录音和纪要已经可以使用。</span></div>`, view);
}
