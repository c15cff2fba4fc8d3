import { html, type TemplateResult } from 'lit-html';
import './desk.css';

/** A circle with the first character of a name. Neighbours have different colours. */
export function avatar(name: string, index: number): TemplateResult {
  return html`<span class="od-ava ${index % 2 ? 'odd' : ''}" aria-hidden="true">${(Array.from(name)[0] ?? '?').toUpperCase()}</span>`;
}
