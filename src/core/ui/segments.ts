/*
 * Draws one button per option, with the roles of a radio group, and keeps no state: a tap only
 * calls `pick`, and the caller renders again with the new `current`.
 */
import { html, type TemplateResult } from 'lit-html';
import './segments.css';

/** A segmented control. */
export function segments<Value extends string>(
  label: string,
  options: readonly (readonly [Value, string])[],
  current: Value,
  pick: (value: Value) => void,
): TemplateResult {
  return html`<div class="segments" role="radiogroup" aria-label=${label}>
    ${options.map(([value, text]) => {
      const isOn = value === current;
      return html`<button type="button" role="radio" data-v=${value} aria-checked=${isOn} @click=${() => pick(value)}>${text}</button>`;
    })}
  </div>`;
}
