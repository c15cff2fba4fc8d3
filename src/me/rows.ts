import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, type IconName } from '../core';
import '../core/ui/switch.css';
import './rows.css';

interface Row {
  /** Identifies the row for tests and scripts. */
  id: string;
  icon?: IconName;
  title: string;
  note?: string | TemplateResult;
  /** The current choice, shown at the end of the row. */
  value?: string;
}

const texts = ({ title, note }: Row) =>
  html`<span class="row-text"><span>${title}</span>${note ? html`<small>${note}</small>` : nothing}</span>`;
const picture = (row: Row) => (row.icon ? html`<span class="row-icon">${icon(row.icon)}</span>` : nothing);

/** A row that opens a screen or a choice. */
export function row(row: Row, open: () => void): TemplateResult {
  return html`<button type="button" class="row" data-r=${row.id} @click=${open}>
    ${picture(row)}${texts(row)}${row.value ? html`<span class="row-value">${row.value}</span>` : nothing}${icon('forward')}
  </button>`;
}

/** A row that shows information, with an optional control. */
export function factRow(row: Row, action: TemplateResult | typeof nothing = nothing): TemplateResult {
  return html`<div class="row" data-r=${row.id}>${picture(row)}${texts(row)}${action}</div>`;
}

export function switchRow(row: Row, on: boolean, change: () => void): TemplateResult {
  return html`<button type="button" class="row" role="switch" aria-checked=${on} data-r=${row.id} @click=${change}>
    ${picture(row)}${texts(row)}<span class="switch"></span>
  </button>`;
}
