import { html, type TemplateResult } from 'lit-html';
import './desk.css';

/** A person, or what an item is about, by its first character; neighbours differ in colour. */
export function avatar(name: string, index: number): TemplateResult {
  return html`<span class="od-ava ${index % 2 ? 'odd' : ''}" aria-hidden="true">${(Array.from(name)[0] ?? '?').toUpperCase()}</span>`;
}
