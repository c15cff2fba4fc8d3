import { html, nothing, type TemplateResult } from 'lit-html';

/** The entries of minutes, numbered or each with its mark. */
export function entryList(entries: string[], lang: string | typeof nothing = nothing, marks?: TemplateResult[]): TemplateResult {
  return html`<ol lang=${lang}>
    ${entries.map((entry, index) => html`<li class="z-nli">
      <span class="z-nn">${marks?.[index] ?? index + 1}</span><span class="z-nlt">${entry}</span>
    </li>`)}
  </ol>`;
}
