/*
 * Draws a row of tabs and marks the selected one. A click goes to `showTab`, and key presses go to
 * `stepWithin`.
 */
import { html, type TemplateResult } from 'lit-html';
import { $$ } from '../core';
import { stepWithin } from '../core/ui/arrow-keys';
import { showTab, type Tab } from './shown';

export interface TabName {
  id: Tab;
  name: string;
  disabled?: boolean;
}

/** The Tab key stops once in the row; arrow keys move between its tabs. */
export function tabRow(tabs: readonly TabName[], selected: Tab): TemplateResult {
  // One listener on the row catches the keys of its buttons as they bubble. `selected` has to be
  // among the tabs, otherwise each has tabindex -1 and the Tab key passes over the row.
  return html`<div class="kx-zdt-tabs" role="tablist" @keydown=${step}>
    ${tabs.map(
      ({ id, name, disabled = false }) => html`<button
        type="button"
        role="tab"
        class=${id === selected ? 'on' : ''}
        aria-selected=${id === selected}
        tabindex=${id === selected ? 0 : -1}
        ?disabled=${disabled}
        @click=${() => showTab(id)}
      >
        <span>${name}</span>
      </button>`,
    )}
  </div>`;
}

function step(event: KeyboardEvent): void {
  // `currentTarget` is the row, not the focused button. Disabled tabs are left out of the steps.
  stepWithin($$<HTMLButtonElement>('button:not(:disabled)', event.currentTarget as HTMLElement), event);
}
