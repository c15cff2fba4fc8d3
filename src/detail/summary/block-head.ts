import { html, type TemplateResult } from 'lit-html';
import { icon, type IconName } from '../../core';

export function blockHead(name: IconName, title: string): TemplateResult {
  return html`<h2 class="z-blkh">${icon(name)}${title}</h2>`;
}
