import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, navigateBack } from '../core';
import './screen-head.css';

/** The header of a screen that draws its own (`ownHead`): back, a title over a line that may change, and actions. */
export function screenHead({ title, sub, back, actions }: { title: string; sub?: unknown; back: string; actions?: TemplateResult }): TemplateResult {
  return html`<header class="od-dh">
    <button type="button" class="icon-button" data-a="back" aria-label="返回" @click=${() => navigateBack(back)}>${icon('back')}</button>
    <div class="tt">
      <h1 class="t1" tabindex="-1">${title}</h1>
      <p class="t2">${sub ?? nothing}</p>
    </div>
    ${actions ?? nothing}
  </header>`;
}
