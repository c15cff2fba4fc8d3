/*
 * Draws the guest's sign-in form into a visit's view and signs in by SMS code or, where the bridge
 * exists, by one tap. Both ways go through one attempt, which locks the buttons, asks the service
 * and then either reloads the page or shows why it failed. State is kept in the closure, and each
 * change is followed by a new paint.
 */
import { html, nothing, render } from 'lit-html';
import { $, icon, toast, type Visit } from '../../core';
import { KestroAuth, refusalOf, saveItem, type AuthReply } from '../../net';
import { codeField, phoneField } from '../fields';
import { isCode, isPhone, SmsCodeButton } from '../sms-code';
import '../fields.css';

const READ_MS = 700;

/** Sign-in from within the app for users without an account. Their data are merged into the account. */
export function showGuestForm({ view, signal }: Visit): void {
  let busy = false;
  const value = (id: string) => $<HTMLInputElement>(`#${id}`, view)!.value.trim();

  const sendCode = async () => {
    if (!isPhone(value('kx-acct-phone'))) return toast('请输入正确的 11 位手机号');
    toast((await sendButton.send(value('kx-acct-phone'))).text);
  };
  // The refusal text depends on how the attempt failed: a rejected promise arrives as undefined, a
  // reply without access as itself. After a success, busy stays true, so the sign-in buttons
  // remain disabled until the reload.
  const attempt = async (ask: () => Promise<AuthReply>, refusal: (reply?: AuthReply) => string) => {
    // Read before asking, because the message is about the user as they were before the sign-in.
    const wasAnonymous = KestroAuth.getUser()?.is_anonymous === true;
    busy = true;
    paint();
    const reply = await ask().catch(() => undefined);
    if (reply?.access) {
      toast(wasAnonymous ? '登录成功 · 本机数据已自动合并' : '登录成功');
      return void setTimeout(() => location.reload(), READ_MS);
    }
    busy = false;
    paint();
    toast(refusal(reply));
  };
  const signIn = async (event: Event) => {
    event.preventDefault();
    const [phone, code] = [value('kx-acct-phone'), value('kx-acct-code')];
    if (!isPhone(phone)) return toast('请输入正确的手机号');
    if (!isCode(code)) return toast('请输入验证码');
    await attempt(() => KestroAuth.loginOtp(phone, code), (reply) => (reply ? refusalOf(reply) || '验证码错误或已过期' : '登录失败，检查网络'));
  };
  // Fetching the token is part of the attempt, so a failure there unlocks the form and shows a
  // message too.
  const oneKey = () =>
    attempt(
      async () => KestroAuth.onekey(await KestroAuth.getOneKeyToken()),
      (reply) => (reply ? '一键登录失败，请用短信验证码' : '一键登录取号失败，请用短信验证码'),
    );
  const leave = () => {
    saveItem('kx_entry', null);
    toast('已退出游客模式');
    setTimeout(() => location.reload(), READ_MS);
  };

  // The countdown of the send button may go on calling this after the visit has ended; the view
  // must not be drawn over then.
  const paint = () =>
    signal.aborted ||
    render(
      html`<form class="kx-acct-guest" novalidate @submit=${signIn}>
        <p class="rows-note">登录绑定手机号，换设备也能找回录音（当前匿名数据会自动迁移）</p>
        ${KestroAuth.hasOneKeyBridge()
          ? html`<button
              type="button"
              class="button wide"
              data-act="onekey"
              ?disabled=${busy}
              @click=${oneKey}
            >
              ${icon('phone')}本机号登录
            </button>`
          : nothing}
        ${phoneField('kx-acct-phone', '手机号')} ${codeField('kx-acct-code', '短信验证码', 'kx-acct-send', sendButton, () => void sendCode())}
        <button class="button primary wide" data-act="dologin" ?disabled=${busy}>登录</button>
        <button type="button" class="button quiet wide" data-act="guest-exit" @click=${leave}>退出游客 / 切换账号</button>
      </form>`,
      view,
    );
  // Must exist before the first paint, whose template reads its label and state. The constructor
  // only stores the callback.
  const sendButton = new SmsCodeButton(paint);
  paint();
}
