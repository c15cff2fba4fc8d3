import { html, nothing, render } from 'lit-html';
import { $ } from '../core';
import { KestroAuth } from '../net';
import './account.css';

/** Covers the phone screen until somebody has signed in. */
export function showEntryGate(): void {
  const gate = document.createElement('div');
  gate.id = 'kx-entry-gate';
  $('.phone-screen')!.append(gate);
  let message = '';
  let busy = false;

  const attempt = async (step: () => Promise<string>) => {
    busy = true;
    message = '';
    paint();
    message = await step().catch(() => '网络不稳，请稍后再试');
    busy = false;
    paint();
  };
  const field = (name: string) => $<HTMLInputElement>(`[name="${name}"]`, gate)!.value.trim();
  const send = () =>
    attempt(async () => {
      const reply = await KestroAuth.sendSms(field('phone'));
      return reply.ok || reply.ttl_sec ? '验证码已发送' : '验证码暂时没能发送，请稍后再试';
    });
  const signIn = (event: Event) => {
    event.preventDefault();
    void attempt(async () => {
      const reply = await KestroAuth.verifySms(field('phone'), field('code'));
      if (!reply.access) return reply.message ?? reply.error?.message ?? '验证码错误或已过期';
      location.reload();
      return '';
    });
  };
  const paint = () =>
    render(
      html`<form class="entry-form" @submit=${signIn}>
        <h2>登录 Odalen Halvane</h2>
        <input class="field" name="phone" type="tel" autocomplete="tel" placeholder="手机号" aria-label="手机号" required />
        <div class="entry-code">
          <input class="field" name="code" inputmode="numeric" autocomplete="one-time-code" placeholder="验证码" aria-label="验证码" required />
          <button type="button" class="button" ?disabled=${busy} @click=${send}>获取验证码</button>
        </div>
        <button class="button primary wide" ?disabled=${busy}>登录</button>
        ${message ? html`<p role="status">${message}</p>` : nothing}
      </form>`,
      gate,
    );
  paint();
}
