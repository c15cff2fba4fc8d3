/*
 * Builds full-screen pages on an overlay: it opens an empty one, draws header and body into it at
 * once, and returns an `update` that redraws both. The header fields live in one object into which
 * `update` merges its changes, so fields left out keep their values.
 */
import { html, nothing, render } from 'lit-html';
import { icon } from './icons';
import { LAYER, openOverlay } from './overlay';
import { regainFocus } from './regain-focus';
import type { Sheet, SheetContent, SheetOptions } from './sheet';
import './page.css';
import './screen-head.css';

export type Page = Sheet;

/** Opens a full-screen page with a header and a back button, above those already open. */
export function openPage(options: Omit<SheetOptions, 'icon' | 'layer'>, content: SheetContent = nothing): Page {
  const { name = 'od-page', onClose, ...head } = options;
  const overlay = openOverlay({ name, layer: LAYER.page, label: head.title, onClose });
  overlay.element.classList.add('page-overlay');
  const update: Page['update'] = (body, changed) => {
    Object.assign(head, changed);
    render(
      html`<div class="page">
        <header class="screen-head">
          <button type="button" class="icon-button" data-ov="back" aria-label="返回" @click=${overlay.close}>${icon('back')}</button>
          <div class="tt">
            <h2 class="t1">${head.title}</h2>
            ${head.sub ? html`<p class="t2">${head.sub}</p>` : nothing}
          </div>
          ${head.actions ?? nothing}
        </header>
        <div class="page-body">${body}</div>
      </div>`,
      overlay.element,
    );
    // Has to follow the drawing, which may have removed the focused control.
    regainFocus(overlay.element);
  };
  update(content);
  return { ...overlay, update };
}
