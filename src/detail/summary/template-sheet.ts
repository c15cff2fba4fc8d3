/*
 * Shows the sheet in which the user picks a template for the minutes and may make it the default.
 * The selection lives in local variables of the open sheet, and each tap changes them and redraws
 * the content. Nothing is stored or reported until the apply button is pressed.
 */
import { html } from 'lit-html';
import { icon } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import '../../core/ui/switch.css';
import { loadItem, saveItem } from '../../net';
import { TEMPLATES } from '../content/templates';
import './template-sheet.css';

const DEFAULT = 'od_tpl_default';

export interface TemplateSheetOptions {
  /** The selected template. The default one if it is missing. */
  cur?: string;
  /** The initial state of the switch 设为默认模板. */
  defaultOn?: boolean;
  sub?: string;
  /**
   * Called after the sheet has closed, even if the template is the one selected at the start, so
   * the caller has to compare. If `setDefault` is true, the default has already been stored.
   */
  onApply?: (template: string, setDefault: boolean) => void;
}

/**
 * Read at each opening that has no `cur`, so a default stored by an earlier sheet counts at once.
 */
const defaultTemplate = () => loadItem(DEFAULT) || 'meeting';

/** Chooses the template of a recording's minutes. */
export function openTemplates({
  cur = defaultTemplate(),
  defaultOn = false,
  sub = '决定本条录音的纪要分段结构 · 切换时重新生成一次，此后即时切换',
  onApply,
}: TemplateSheetOptions): void {
  let chosen = cur;
  let isDefault = defaultOn;
  // Wraps a change into a click handler. `sheet` is declared further down, which works because
  // handlers run only after it has been assigned.
  const change = (now: () => void) => () => {
    now();
    sheet.update(content());
  };
  const apply = () => {
    // With the switch off, the stored default stays as it was.
    if (isDefault) saveItem(DEFAULT, chosen);
    sheet.close();
    onApply?.(chosen, isDefault);
  };
  const content = () => html`<div class="od-tpl" role="radiogroup" aria-label="纪要模板">
      ${TEMPLATES.map(
        ({ id, name, text }) => html`<button
          type="button"
          role="radio"
          class=${id === chosen ? 'on' : ''}
          data-tpl=${id}
          aria-checked=${id === chosen}
          @click=${change(() => (chosen = id))}
        >
          <b>${name}${id === chosen ? icon('check') : ''}</b><small>${text}</small>
        </button>`,
      )}
    </div>
    <button
      type="button"
      class="od-srow"
      role="switch"
      data-a="def"
      aria-checked=${isDefault}
      @click=${change(() => (isDefault = !isDefault))}
    >
      <span>设为默认模板<small>新录音默认使用（可在录音设置中修改）</small></span><i class="switch"></i>
    </button>
    <div class="sheet-buttons"><button type="button" class="button primary" data-a="apply" @click=${apply}>应用模板</button></div>`;
  const sheet = openSheet({ title: '纪要模板', sub, name: 'templates' }, '');
  sheet.update(content());
}
