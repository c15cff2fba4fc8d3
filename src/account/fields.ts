import { html, type TemplateResult } from 'lit-html';
import { icon } from '../core';
import type { SmsCodeButton } from './sms-code';

// Form fields of the sign-in and account screens.

export function phoneField(id: string, placeholder: string): TemplateResult {
  return html`<label class="entry-field">
    <span class="entry-prefix">+86</span>
    <input
      id=${id}
      type="tel"
      inputmode="tel"
      autocomplete="tel-national"
      placeholder=${placeholder}
      aria-label=${placeholder}
      @input=${keepNumber}
    />
  </label>`;
}

const DIGITS = 11;

/** Removes spaces and the country code from the number, and digits that exceed its length. */
function keepNumber({ target }: Event): void {
  const field = target as HTMLInputElement;
  const caret = field.selectionEnd ?? field.value.length;
  const after = field.value.slice(caret).replace(/\D/g, '');
  const before = field.value.slice(0, caret).replace(/\D/g, '').replace(/^(00)?86(?=1)/, '').slice(0, Math.max(0, DIGITS - after.length));
  if (before + after === field.value) return;
  field.value = before + after;
  if (after) field.setSelectionRange(before.length, before.length);
}

export function codeField(id: string, placeholder: string, sendId: string, button: SmsCodeButton, send: () => void): TemplateResult {
  return html`<div class="entry-field">
    ${icon('chat')}
    <input
      id=${id}
      inputmode="numeric"
      autocomplete="one-time-code"
      maxlength="6"
      size="6"
      placeholder=${placeholder}
      aria-label=${placeholder}
    />
    <button type="button" class="entry-send" id=${sendId} ?disabled=${button.disabled} @click=${send}>${button.label}</button>
  </div>`;
}

export function passwordField(
  id: string,
  placeholder: string,
  autocomplete: 'current-password' | 'new-password',
  eyeId?: string,
): TemplateResult {
  return html`<div class="entry-field">
    ${icon('lock')}
    <input
      id=${id}
      type="password"
      autocomplete=${autocomplete}
      autocapitalize="off"
      autocorrect="off"
      spellcheck="false"
      placeholder=${placeholder}
      aria-label=${placeholder}
    />
    <button
      type="button"
      class="icon-button entry-eye"
      id=${eyeId ?? `${id}-eye`}
      aria-label="显示密码"
      aria-pressed="false"
      @click=${togglePassword}
    >
      ${icon('eye')}${icon('hidden')}
    </button>
  </div>`;
}

function togglePassword(event: Event): void {
  const eye = event.currentTarget as HTMLElement;
  const input = eye.parentElement!.querySelector('input')!;
  const show = input.type === 'password';
  input.type = show ? 'text' : 'password';
  eye.ariaPressed = String(show);
}

/** Marks and focuses the invalid field; all others are unmarked. */
export function markInvalid(form: HTMLElement, id?: string): void {
  for (const input of form.querySelectorAll('input')) {
    const isMeant = input.id === id;
    input.ariaInvalid = isMeant ? 'true' : null;
    input.closest('.entry-field')?.classList.toggle('invalid', isMeant);
    if (isMeant) input.focus();
  }
}

/** The label of a button, with a spinner while it is busy. */
export function busyLabel(busy: boolean, doing: string, label: string): TemplateResult | string {
  return busy ? html`<span class="kx-spin"></span>${doing}` : label;
}
