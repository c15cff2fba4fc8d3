/*
 * Builds the heading row of a block from an icon, a title and an optional control.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, type IconName } from '../../core';

export function blockHead(name: IconName, title: string, control?: TemplateResult): TemplateResult {
  return html`<div class="z-blkh"><h2>${icon(name)}${title}</h2>${control ?? nothing}</div>`;
}
