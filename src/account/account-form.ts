import { html, render, type TemplateResult } from 'lit-html';
import { $, icon, LAYER, openOverlay, toast } from '../core';
import { busyLabel, codeField, markInvalid, phoneField } from './fields';
import { isCode, isPhone, SmsCodeButton } from './sms-code';
import '../core/ui/screen-head.css';
import './fields.css';
import './account-form.css';

type Outcome = { refused: string } | { done: string };

export interface AccountForm {
  id: string;
  title: string;
  subtitle: string;
  /** Ids of the inputs and buttons that all account forms have. */
  ids: { phone: string; code: string; send: string; submit: string };
  phoneLabel: string;
  phone?: string;
  submitLabel: string;
  submittingLabel: string;
  layout(phoneAndCode: TemplateResult): TemplateResult;
  /** The reason to reject a valid number. Checked before a code is sent. */
  refusePhone?(phone: string): string | undefined;
  /** Called with a valid number and a code. After a refusal, the form stays open. */
  submit(phone: string, code: string, value: (id: string) => string): Promise<Outcome>;
  /** Runs after the success message, before the form closes. */
  finished?: () => void;
}

const SUCCESS_MS = 700;

/** A full-screen form that verifies a phone number with an SMS code. Replaces an open form with the same id. */
export function showAccountForm(form: AccountForm): void {
  (document.getElementById(form.id) as (HTMLElement & { __kxClose?: () => void }) | null)?.__kxClose?.();
  const { element, close, signal } = openOverlay({ name: 'kx-zc-ov', layer: LAYER.account, label: form.title });
  element.id = form.id;
  let message: { good: boolean; text: string } | undefined;
  let busy = false;
  const value = (id: string) => $<HTMLInputElement>(`#${id}`, element)!.value;

  const say = (good = false, text = '', field?: string) => {
    // The user may have closed the form before the reply.
    if (signal.aborted && text) return toast(text);
    message = text ? { good, text } : undefined;
    paint();
    markInvalid(element, field);
    // The message may be hidden behind the keyboard.
    $('[role="alert"]', element)!.scrollIntoView({ block: 'nearest' });
  };
  const refusePhone = (phone: string) => (isPhone(phone) ? form.refusePhone?.(phone) : '请输入正确的 11 位手机号');

  const sendCode = async () => {
    const phone = value(form.ids.phone).trim();
    const refused = refusePhone(phone);
    if (refused) return say(false, refused, form.ids.phone);
    say();
    const { sent, text } = await sendButton.send(phone);
    say(sent, text);
    if (sent) $(`#${form.ids.code}`, element)?.focus();
  };

  const submit = async (event: Event) => {
    event.preventDefault();
    if (busy) return;
    const phone = value(form.ids.phone).trim();
    const code = value(form.ids.code).trim();
    const refused = refusePhone(phone);
    if (refused) return say(false, refused, form.ids.phone);
    if (!isCode(code)) return say(false, '请输入验证码', form.ids.code);
    busy = true;
    say();
    const outcome = await form.submit(phone, code, value).catch(() => ({ refused: '网络有点慢，请稍后再试' }));
    if ('done' in outcome) {
      say(true, outcome.done);
      setTimeout(() => {
        form.finished?.();
        close();
      }, SUCCESS_MS);
    } else {
      busy = false;
      say(false, outcome.refused, outcome.refused.includes('验证码') ? form.ids.code : undefined);
    }
  };

  const paint = () =>
    render(
      html`<form class="account-form" novalidate @submit=${submit}>
        <header class="screen-head">
          <button type="button" class="icon-button" data-zc="close" aria-label="返回" @click=${close}>${icon('back')}</button>
          <div class="tt">
            <h2 class="t1">${form.title}</h2>
            <p class="t2">${form.subtitle}</p>
          </div>
        </header>
        <div class="account-body">
          ${form.layout(html`${phoneField(form.ids.phone, form.phoneLabel)}
          ${codeField(form.ids.code, '请输入验证码', form.ids.send, sendButton, () => void sendCode())}`)}
          <p
            class="kx-zc-err entry-message ${message ? 'on' : ''} ${message?.good ? 'good' : ''}"
            role="alert"
            ?hidden=${!message}
          >
            ${message?.text}
          </p>
        </div>
        <footer>
          <button type="button" class="button" data-zc="close" @click=${close}>取消</button>
          <button class="button primary entry-go" id=${form.ids.submit} ?disabled=${busy}>
            ${busyLabel(busy, form.submittingLabel, form.submitLabel)}
          </button>
        </footer>
      </form>`,
      element,
    );
  const sendButton = new SmsCodeButton(paint);
  paint();
  if (form.phone) $<HTMLInputElement>(`#${form.ids.phone}`, element)!.value = form.phone;
}
