import { html, nothing, render, type TemplateResult } from 'lit-html';
import { icon } from './icons';
import { LAYER, openOverlay, type Overlay } from './overlay';
import { regainFocus } from './regain-focus';
import './page.css';
import './screen-head.css';

export interface PageHead {
  title: string;
  /** A second line under the title. */
  sub?: string;
  /** Buttons at the end of the header. */
  actions?: TemplateResult;
}

export interface PageOptions extends PageHead {
  name?: string;
  layer?: number;
  onClose?: () => void;
}

export interface Page extends Overlay {
  /** Updates the content and the given fields of the header. */
  update(content: TemplateResult, head?: Partial<PageHead>): void;
}

/** Opens a full-screen page with a header and a back button, above those already open. */
export function openPage(options: PageOptions, content: TemplateResult | typeof nothing = nothing): Page {
  const { name = 'od-page', layer = LAYER.page, onClose, ...head } = options;
  const overlay = openOverlay({ name, layer, label: head.title, onClose });
  overlay.element.classList.add('page-overlay');
  const update = (body: TemplateResult | typeof nothing, changed?: Partial<PageHead>) => {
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
    regainFocus(overlay.element);
  };
  update(content);
  return { ...overlay, update };
}
