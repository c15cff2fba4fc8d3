import { html, nothing, render } from 'lit-html';
import { LAYER, openOverlay } from './overlay';

export interface ConfirmDialogOptions {
  title?: string;
  body?: string;
  okLabel?: string;
  cancelLabel?: string;
  /** Red confirm button, for actions that can't be undone. */
  danger?: boolean;
  /** Radio buttons, one of which is chosen before confirming. */
  choices?: string[];
  selectedIndex?: number;
  onOk?: (choice?: number) => void;
  onCancel?: () => void;
}

declare global {
  interface Window {
    kxConfirmDialog: typeof kxConfirmDialog;
  }
}

let dialogs = 0;

/** Asks for a confirmation. Calls exactly one of the callbacks, after the dialog has closed. Returns the dialog. */
export function kxConfirmDialog(options: ConfirmDialogOptions): HTMLElement {
  let chosen = options.choices?.length ? (options.selectedIndex ?? 0) : undefined;
  if (chosen !== undefined && !options.choices?.[chosen]) chosen = undefined;
  let confirmed = false;
  const { element, close } = openOverlay({
    name: 'confirm',
    layer: LAYER.confirm,
    label: options.title ?? '确认',
    onClose: () => (confirmed ? options.onOk?.(chosen) : options.onCancel?.()),
  });
  // Holds back announcements until the dialog is answered.
  element.ariaModal = 'true';
  // Radio buttons with the same name form one group, also across open dialogs.
  const group = `kx-cfm-choice-${++dialogs}`;
  render(
    html`<div class="dialog">
      <h2 class="kx-cfm-t">${options.title ?? '确认'}</h2>
      ${options.body ? html`<p class="kx-cfm-b">${options.body}</p>` : nothing}
      ${options.choices?.length
        ? html`<div class="kx-cfm-choices" role="radiogroup" aria-label=${options.title ?? '选项'}>
            ${options.choices.map(
              (choice, index) => html`<label class="kx-cfm-choice">
                <input type="radio" name=${group} .checked=${index === chosen} @change=${() => (chosen = index)} />
                <span>${choice}</span>
              </label>`,
            )}
          </div>`
        : nothing}
      <div class="kx-cfm-btns">
        <button type="button" class="button kx-cfm-cancel" @click=${close}>${options.cancelLabel ?? '取消'}</button>
        <button
          type="button"
          class="button ${options.danger ? 'danger' : 'primary'} kx-cfm-ok"
          @click=${() => {
            confirmed = true;
            close();
          }}
        >
          ${options.okLabel ?? '确定'}
        </button>
      </div>
    </div>`,
    element,
  );
  return element;
}
