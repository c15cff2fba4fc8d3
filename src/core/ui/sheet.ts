import { html, render, type TemplateResult } from 'lit-html';
import { LAYER, openOverlay, type Overlay } from './overlay';

export interface SheetOptions {
  title: string;
  name?: string;
  layer?: number;
  onClose?: () => void;
}

export interface Sheet extends Overlay {
  /** Replaces the content; only what differs is touched. */
  update(content: TemplateResult): void;
}

/** A bottom sheet with a title and a close button. */
export function openSheet(options: SheetOptions, content: TemplateResult): Sheet {
  const overlay = openOverlay({
    name: options.name ?? 'sheet',
    layer: options.layer ?? LAYER.sheet,
    label: options.title,
    onClose: options.onClose,
  });
  overlay.element.classList.add('sheet-mask');
  const update = (body: TemplateResult) =>
    render(
      html`<div class="sheet">
        <header class="sheet-head">
          <h2>${options.title}</h2>
          <button type="button" class="icon-button" data-act="close" aria-label="关闭" @click=${overlay.close}>✕</button>
        </header>
        <div class="sheet-body">${body}</div>
      </div>`,
      overlay.element,
    );
  update(content);
  return { ...overlay, update };
}
