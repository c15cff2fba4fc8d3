import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, type IconName } from '../../core';

export function blockHead(name: IconName, title: string, control?: TemplateResult): TemplateResult {
  return html`<h2 class="z-blkh">${icon(name)}${title}${control ?? nothing}</h2>`;
}
