import { html, nothing, type TemplateResult } from 'lit-html';
import { navigateBack } from '../places/back-stack';
import { icon } from './icons';
import './screen-head.css';

export interface ScreenHead {
  title: string;
  sub?: unknown;
  /** Target of the back button without history, or the button's action. */
  back: string | (() => void);
  /** Shows a close button in place of a back button. */
  closes?: boolean;
  actions?: TemplateResult | typeof nothing;
}

/** Header for screens with `ownHead`: back button, title, subtitle and actions. */
export function screenHead({ title, sub, back, closes = false, actions }: ScreenHead): TemplateResult {
  const act = typeof back === 'string' ? () => navigateBack(back) : back;
  return html`<header class="screen-head od-dh">
    <button type="button" class="icon-button" data-a="back" aria-label=${closes ? '关闭' : '返回'} @click=${act}>
      ${icon(closes ? 'close' : 'back')}
    </button>
    <div class="tt">
      <h1 class="t1" tabindex="-1">${title}</h1>
      <p class="t2">${sub ?? nothing}</p>
    </div>
    ${actions ?? nothing}
  </header>`;
}
