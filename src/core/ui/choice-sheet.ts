/*
 * Shows a list of choices in a sheet and hands the picked value to the caller. The items are first
 * split into groups, each drawn as rows or as a grid, and every choice becomes a button. One sheet
 * is open at a time, remembered in a module variable. Other scripts reach the function and the
 * languages through `window` once the installer has run.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { publish } from '../app';
import './choice-sheet.css';
import { icon } from './icons';
import { languages } from './languages';
import { LAYER } from './overlay';
import { openSheet, type Sheet } from './sheet';

export interface ChoiceItem<Value> {
  /**
   * Handed back to `onPick` as it is; the sheet never looks into it.
   */
  v: Value;
  nm: string;
  sub?: string;
  /** The current choice. */
  on?: boolean;
  /** Section title above this item. */
  sec?: string;
  /** Shown as a compact cell; consecutive cells form a grid of two columns. */
  cell?: boolean;
}

export interface ChoiceSheetOptions<Value> {
  icon?: 'globe' | 'interpret' | 'play';
  title: string;
  sub?: string;
  note?: string;
  items: ChoiceItem<Value>[];
  /**
   * Called after the sheet has been told to close, and only for a click on a choice.
   */
  onPick(value: Value): void;
}

declare global {
  interface Window {
    __kxLangRegistry: typeof languages;
    __kxLangSheet: typeof openChoiceSheet;
  }
}

/**
 * Shared by all callers, so a new sheet replaces the last one whoever opened it.
 */
let open: Sheet | undefined;

/** A sheet for languages and other short choices. */
export function openChoiceSheet<Value>(options: ChoiceSheetOptions<Value>): { close(): void } {
  open?.close();
  const { title, sub, note, items, onPick } = options;
  // Buttons are numbered by their place in `items`, not in their group, so numbers run on across
  // sections.
  const sheet = openSheet(
    { title, sub, icon: options.icon ?? 'globe', name: 'langsheet', layer: LAYER.languages },
    html`${groups(items).map(({ heading, cells, members }) => {
      const content = members.map((item) => choice(item, items.indexOf(item), () => {
        sheet.close();
        onPick(item.v);
      }));
      return [
        heading ? html`<h3 class="kx-lssec">${heading}</h3>` : nothing,
        cells ? html`<div class="kx-lsgrid">${content}</div>` : content,
      ];
    })}
    ${note ? html`<p class="kx-lsnote">${note}</p>` : nothing}`,
  );
  open = sheet;
  return { close: sheet.close };
}

interface Group<Value> {
  heading?: string;
  cells: boolean;
  members: ChoiceItem<Value>[];
}

/** Groups the items. A section title, or a change between rows and cells, begins a new group. */
function groups<Value>(items: ChoiceItem<Value>[]): Group<Value>[] {
  const all: Group<Value>[] = [];
  for (const item of items) {
    const cells = item.cell === true;
    const last = all.at(-1);
    // Rows a, b, cells c, d, e, row f and cell g give four groups. The first item has no
    // predecessor and thus begins one; an empty list gives none.
    if (last && !item.sec && last.cells === cells) last.members.push(item);
    else all.push({ heading: item.sec, cells, members: [item] });
  }
  return all;
}

/**
 * `on` defaults to false so that `aria-pressed` gets a proper value for items that leave it out.
 */
function choice<Value>({ nm, sub, on = false, cell }: ChoiceItem<Value>, index: number, pick: () => void): TemplateResult {
  const kind = cell ? 'kx-lscell' : 'kx-lsrow';
  return html`<button type="button" class="${kind} ${on ? 'on' : ''}" data-i=${index} aria-pressed=${on} @click=${pick}>
    <span class="kx-lsname">${nm}${sub ? html`<small>${sub}</small>` : nothing}</span>
    ${cell ? nothing : html`<span class="kx-lscheck">${on ? icon('check') : nothing}</span>`}
  </button>`;
}

export function installChoiceSheet(): void {
  publish({ __kxLangRegistry: languages, __kxLangSheet: openChoiceSheet });
}
