import { html, render, type TemplateResult } from 'lit-html';
import { $, icon, LAYER, openOverlay } from '../core';
import { acceptLegal, openLegal } from '../legal';
import { KestroAuth } from '../net';
import { plugin } from '../shell';
import { CONSENT_VERSION, noteAgreed, type ConsentStep } from './consent';

/** Asks for the required consent before anything that collects data starts. Can't be dismissed. */
export function showConsentGate(required: () => ConsentStep | undefined): void {
  const step = required();
  if (!step || $('#od-consent')) return;
  // The user has gone on in the sign-in form, which notes their consent before it sends anything.
  if ($<HTMLInputElement>('#kx-gate-agree')?.checked) return;
  const title = step === 'upgrade' ? '协议更新提示' : '欢迎使用Halvane';
  const { element, close } = openOverlay({ name: 'consent', layer: LAYER.gate, label: title, dismissible: false });
  element.id = 'od-consent';

  const agree = () => {
    element.id = '';
    close();
    KestroAuth.grantConsent().catch(() => undefined);
    noteAgreed();
    acceptLegal();
    // Who has typed a number signs in with that one, not with the one of the SIM card.
    if (!$<HTMLInputElement>('#kx-gate-phone')?.value) window.__kxRunOneKey?.();
  };
  const explain = () => render(refusal(ask), element);
  const leave = () => {
    // On iPhones it exists too, but always refuses.
    if (plugin('App').has('exitApp')) return void plugin('App').ask('exitApp').catch(explain);
    // Browsers close only windows that a script has opened. Otherwise the refusal is explained.
    window.close();
    explain();
  };
  const ask = () => render(question(title, step === 'upgrade' ? updated() : welcome(), agree, leave), element);
  ask();
}

function question(title: string, body: TemplateResult, agree: () => void, leave: () => void): TemplateResult {
  return html`<div class="dialog">
    <h2>${icon('shield')}${title}</h2>
    <p class="kx-cfm-b">${body}</p>
    <p class="dialog-note">${icon('lock')}同意前不初始化任何采集类服务</p>
    <div class="kx-cfm-btns">
      <button type="button" class="button" data-odc="deny" @click=${leave}>暂不使用</button>
      <button type="button" class="button primary consent-agree" data-odc="ok" @click=${agree}>同意并继续</button>
    </div>
  </div>`;
}

const link = (page: 'terms' | 'privacy', name: string) =>
  html`<button type="button" class="text-link" data-odc=${page} @click=${() => openLegal(page)}>${name}</button>`;

const welcome = () => html`我们非常重视你的隐私与数据安全。在使用前，请阅读并同意${link('terms', '《用户协议》')}与${
  link('privacy', '《隐私政策》')
}：录音、翻译内容仅用于为你提供服务；麦克风、相机等权限将在你首次使用对应功能时单独征求。`;

const updated = () =>
  html`《用户协议》与《隐私政策》已更新至 v${CONSENT_VERSION}：新增翻译服务与拍照翻译条款、权限分项说明。请阅读并同意后继续使用。`;

const refusal = (back: () => void) =>
  html`<div class="dialog">
    <h2>未同意协议</h2>
    <p class="kx-cfm-b">需同意《用户协议》与《隐私政策》后才能使用Halvane。你可以关闭本页面，或重新选择。</p>
    <button type="button" class="button primary wide" data-odc="back" @click=${back}>重新选择</button>
  </div>`;
