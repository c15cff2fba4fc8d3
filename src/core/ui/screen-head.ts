import { html, nothing, type TemplateResult } from 'lit-html';
import { navigateBack } from '../places/back-stack';
import { icon } from './icons';
import './screen-head.css';

export interface ScreenHead {
  title: string;
  sub?: unknown;
  /** The view that the button leads back to when there is no way back, or what else the button does. */
  back: string | (() => void);
  /** The button ends something in place of leading back. */
  closes?: boolean;
  actions?: TemplateResult | typeof nothing;
}

/** The header of a screen that draws its own (`ownHead`): back, a title over a line that may change, and actions. */
export function screenHead({ title, sub, back, closes = false, actions }: ScreenHead): TemplateResult {
  const act = typeof back === 'string' ? () => navigateBack(back) : back;
  return html`<header class="screen-head od-dh">
    <button type="button" class="icon-button" data-a="back" aria-label=${closes ? '关闭' : '返回'} @click=${act}>${icon(closes ? 'close' : 'back')}</button>
    <div class="tt">
      <h1 class="t1" tabindex="-1">${title}</h1>
      <p class="t2">${sub ?? nothing}</p>
    </div>
    ${actions ?? nothing}
  </header>`;
}
