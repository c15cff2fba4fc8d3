/*
 * Builds the input rows of the account forms as lit-html templates. The phone and code fields pass
 * their input events to a digit filter that rewrites the value in place. Values live only in the
 * DOM, so forms read them by the id they passed, and markInvalid finds a field by that id too.
 */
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
      @compositionend=${keepNumber}
    />
  </label>`;
}

/**
 * The prefix goes only where a 1 follows, as in every number that isPhone accepts: "+86 138…" and
 * "0086 138…" lose it, while a lone "86" stays until the next digit.
 */
const keepNumber = (event: InputEvent) => keepDigits(event, 11, /^(00)?86(?=1)/);
const keepCode = (event: InputEvent) => keepDigits(event, 6);

/**
 * NFKC turns full-width digits such as "１２" into "12" first; \D would remove them otherwise.
 */
const digitsOf = (text: string) => text.normalize('NFKC').replace(/\D/g, '');

/**
 * Leaves only digits in the field, at most so many, without the country code. Not while an input method is composing: it would
 * write its text again.
 */
function keepDigits({ target, isComposing }: InputEvent, most: number, countryCode: RegExp | string = ''): void {
  // A compositionend event has no isComposing, so the finished text gets past this line and is
  // cleaned then.
  if (isComposing) return;
  const field = target as HTMLInputElement;
  const caret = field.selectionEnd ?? field.value.length;
  const after = digitsOf(field.value.slice(caret));
  // Digits after the caret take precedence: if 9 is typed after the 3 of "123456" in a code field,
  // "1239" is cut back to "123" and "456" stays. The country code is removed before the cut, or it
  // would use up places. A negative end would make slice count from the back.
  const before = digitsOf(field.value.slice(0, caret)).replace(countryCode, '').slice(0, Math.max(0, most - after.length));
  if (before + after === field.value) return;
  field.value = before + after;
  // Writing a changed value moves the caret to the end, which is wrong only when digits follow it.
  if (after) field.setSelectionRange(before.length, before.length);
}

export function codeField(id: string, placeholder: string, sendId: string, button: SmsCodeButton, send: () => void): TemplateResult {
  return html`<div class="entry-field">
    ${icon('chat')}
    <input
      id=${id}
      inputmode="numeric"
      autocomplete="one-time-code"
      size="6"
      placeholder=${placeholder}
      aria-label=${placeholder}
      @input=${keepCode}
      @compositionend=${keepCode}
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
  // The type isn't a binding, so a later render leaves it as togglePassword has set it.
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
    // null removes the attribute. Without an id no input matches, so every mark is cleared.
    input.ariaInvalid = isMeant ? 'true' : null;
    input.closest('.entry-field')?.classList.toggle('invalid', isMeant);
    if (isMeant) input.focus();
  }
}

/** The label of a button, with a spinner while it is busy. */
export function busyLabel(busy: boolean, doing: string, label: string): TemplateResult | string {
  return busy ? html`<span class="kx-spin"></span>${doing}` : label;
}
