import { html, nothing, render, type TemplateResult } from 'lit-html';
import { define } from '../app';
import { glidingHeight } from './glide';
import { icon, type IconName } from './icons';
import { LAYER, openOverlay, type Overlay } from './overlay';
import { regainFocus } from './regain-focus';
import './sheet.css';

declare module '../app' {
  interface AppOperations {
    /** Shows the shared sheet; a second call replaces its content. */
    _showSheet(content: SheetContent, title?: string): void;
    _closeSheet(): void;
  }
}

/** Strings are shown as text, never as markup. */
export type SheetContent = TemplateResult | string | typeof nothing;

/** Header of a sheet. */
export interface SheetHead {
  title: string;
  icon?: IconName;
  /** A second line under the title. */
  sub?: string | TemplateResult;
  /** Buttons beside the close button. */
  actions?: TemplateResult;
}

export interface SheetOptions extends SheetHead {
  name?: string;
  layer?: number;
  onClose?: () => void;
}

export interface Sheet extends Overlay {
  /** Updates the content and the given fields of the header. */
  update(content: SheetContent, head?: Partial<SheetHead>): void;
}

/** A bottom sheet with a title and a close button. */
export function openSheet(options: SheetOptions, content: SheetContent = nothing): Sheet {
  const { name = 'sheet-overlay', layer = LAYER.sheet, onClose, ...head } = options;
  const overlay = openOverlay({ name, layer, label: head.title, onClose });
  overlay.element.classList.add('sheet-mask');
  const update = (body: SheetContent, changed?: Partial<SheetHead>) => {
    Object.assign(head, changed);
    overlay.element.ariaLabel = head.title;
    const draw = () => render(
      html`<div class="sheet">
        <header class="sheet-head">
          ${head.icon ? html`<span class="sheet-icon">${icon(head.icon)}</span>` : nothing}
          <div class="sheet-titles">
            <h2>${head.title}</h2>
            ${head.sub ? html`<p>${head.sub}</p>` : nothing}
          </div>
          ${head.actions ?? nothing}
          <button type="button" class="icon-button" data-act="close" aria-label="关闭" @click=${overlay.close}>${icon('close')}</button>
        </header>
        <div class="sheet-body">${body}</div>
      </div>`,
      overlay.element,
    );
    glidingHeight(() => overlay.element.querySelector('.sheet'), draw);
    regainFocus(overlay.element);
  };
  update(content);
  return { ...overlay, update };
}

let shared: Sheet | undefined;

export function showSheet(content: SheetContent, title = ''): void {
  if (shared) return shared.update(content, { title });
  shared = openSheet({ title, onClose: () => (shared = undefined) }, content);
  shared.element.id = 'kx-sheet-host';
}

export function closeSheet(): void {
  shared?.close();
}

export function installSheet(): void {
  define({ _showSheet: showSheet, _closeSheet: closeSheet });
}
