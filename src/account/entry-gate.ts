import { html, nothing, render, type TemplateResult } from 'lit-html';
import { $, App, emit, fetchAhead, icon, navigateTo, on } from '../core';
import { shareToken } from '../core/ui/share-token';
import { told } from '../core/ui/told';
import { acceptLegal, openLegal } from '../legal';
import { clearTokens, KestroAuth, loadTokens, mayReload, refusalOf, saveItem, type AuthReply } from '../net';
import { consentStep, noteAgreed } from './consent';
import { busyLabel, codeField, markInvalid, passwordField, phoneField } from './fields';
import { atSignIn, openForgotPassword } from './index';
import { isCode, isPhone, SmsCodeButton } from './sms-code';
import './fields.css';
import './entry-gate.css';

type Screen = 'one-key' | 'signing-in' | 'form' | 'entering';
type Mode = 'otp' | 'pw';

interface Message {
  text: string;
  good?: boolean;
  /** The id of the field that has to be corrected. */
  field?: string;
  /** Runs when the message is tapped. */
  action?: () => void;
}

const OFFLINE = '登录失败，检查网络';

/** Draws the sign-in screen into the cover, which `uncover` removes. Returns a function that starts one-key sign-in. */
export function showEntryGate(cover: HTMLElement, uncover: () => void): () => void {
  void fetchAhead(() => import('../net/session/account-calls'));
  const hasOneKey = KestroAuth.hasOneKeyBridge();
  let screen: Screen = 'form';
  let mode: Mode = 'otp';
  /** Explains an old shared link before the user signs in for it. */
  const greeting = shareToken(location) ? { text: '该分享链接已停止服务，请联系分享者重新导出文件发给你。' } : undefined;
  let message: Message | undefined;
  let busy = false;
  let failedPasswords = 0;
  /** Set after several wrong passwords, until the user chooses a tab. */
  let suggestsCode = false;
  /** Tells users whose session has ended what becomes of their recordings. */
  let kept: string | undefined;

  const paint = () => render(html`${hero(kept)}${screens[screen]()}`, cover);
  const say = (next?: Message) => {
    message = next;
    paint();
    markInvalid(cover, next?.field);
  };
  const sendButton = new SmsCodeButton(paint);
  const value = (id: string) => $<HTMLInputElement>(`#${id}`, cover)!.value;

  const switchTo = (next: Mode, told?: Message) => {
    mode = next;
    suggestsCode = false;
    say(told);
  };

  /** Checks the consent box. Without consent, no data may leave the device. */
  const agreed = () => {
    const row = $('#kx-gate-agreebox', cover)!;
    if ($<HTMLInputElement>('#kx-gate-agree', row)!.checked) {
      KestroAuth.grantConsent().catch(() => undefined);
      noteAgreed();
      acceptLegal();
      return true;
    }
    row.classList.add('kx-agree-warn', 'kx-shake');
    setTimeout(() => row.classList.remove('kx-shake'), 500);
    row.scrollIntoView({ behavior: 'smooth', block: 'center' });
    say({ text: '请先勾选同意《隐私政策》与《用户协议》' });
    return false;
  };

  const ticked = () => {
    $('#kx-gate-agreebox', cover)!.classList.remove('kx-agree-warn');
    say();
  };

  const sendCode = async () => {
    say();
    if (!agreed()) return;
    const phone = value('kx-gate-phone').trim();
    if (!isPhone(phone)) return say({ text: '请输入正确的 11 位手机号', field: 'kx-gate-phone' });
    const { sent, text } = await sendButton.send(phone);
    say({ text, good: sent });
    if (sent) $('#kx-gate-code', cover)?.focus();
  };

  const signIn = async (event: Event) => {
    event.preventDefault();
    if (busy) return;
    say();
    if (!agreed()) return;
    const phone = value('kx-gate-phone').trim();
    if (!isPhone(phone)) return say({ text: '请输入正确的手机号', field: 'kx-gate-phone' });
    if (mode === 'pw') {
      const password = value('kx-gate-pw');
      if (password.length < 6) return say({ text: '请输入密码（6 位以上）', field: 'kx-gate-pw' });
      return attempt(() => KestroAuth.passwordLogin(phone, password), wrongPassword);
    }
    const code = value('kx-gate-code').trim();
    if (!isCode(code)) return say({ text: '请输入验证码', field: 'kx-gate-code' });
    return attempt(() => KestroAuth.loginOtp(phone, code), (reply) => ({ text: refusalOf(reply) ?? '验证码错误或已过期', field: 'kx-gate-code' }));
  };

  const attempt = async (ask: () => Promise<AuthReply>, refused: (reply: AuthReply) => Message) => {
    busy = true;
    paint();
    const reply = await ask().catch(() => undefined);
    busy = false;
    if (reply?.access) return enter();
    // A service that limits requests hasn't checked the code or the password.
    if (reply?.status === 429) return say({ text: refusalOf(reply)! });
    say(reply ? refused(reply) : { text: OFFLINE });
  };

  const wrongPassword = (reply: AuthReply): Message => {
    failedPasswords++;
    if (failedPasswords < 3) return { text: refusalOf(reply) ?? '手机号或密码错误' };
    suggestsCode = true;
    return { text: `密码连续输错 ${failedPasswords} 次，建议改用「验证码登录」`, action: () => switchTo('otp') };
  };

  const runOneKey = async () => {
    if (!hasOneKey) return showForm();
    screen = 'one-key';
    paint();
    const token = await KestroAuth.getOneKeyToken().catch(() => undefined);
    // The user may have switched to the form, to sign in with another number.
    if (screen !== 'one-key') return;
    if (!token) return showForm();
    // From here on there is no way to the form: the reply would sign in the number of the SIM card, whatever is typed there.
    screen = 'signing-in';
    paint();
    const reply = await KestroAuth.onekey(token).catch(() => undefined);
    if (reply?.access) enter();
    else showForm();
  };

  const showForm = () => {
    screen = 'form';
    switchTo('otp', greeting);
  };

  const enter = () => {
    // Without a stored session, the reloaded page would ask again.
    if (!loadTokens().access || !KestroAuth.getUser()) {
      clearTokens();
      screen = 'form';
      return say({ text: '登录状态没能存到本机，请退出无痕模式或清理存储空间后再试' });
    }
    saveItem('kx_entry', 'phone');
    // The app starts with the recordings, regardless of the last view.
    navigateTo('rec');
    screen = 'entering';
    paint();
    setTimeout(() => {
      if (mayReload()) return location.reload();
      // A reload would lose a recording that only this page has, so the app starts without one.
      uncover();
      document.documentElement.classList.remove('kx-preauth');
      emit('profile-changed');
      void App.boot().then(App._prefetchBadges);
    }, 500);
  };

  const tab = (own: Mode, text: string) => html`<button
    type="button"
    role="tab"
    class="kx-gate-mtab ${suggestsCode && own === 'otp' ? 'suggested' : ''}"
    data-gatemode=${own}
    aria-selected=${mode === own ? 'true' : 'false'}
    @click=${() => switchTo(own)}
  >
    ${text}
  </button>`;

  const form = () => html`<form class="entry-form" id="kx-gate-view-form" novalidate @submit=${signIn}>
    <div class="entry-tabs" id="kx-gate-modetabs" role="tablist" aria-label="登录方式">${tab('otp', '验证码登录')}${tab('pw', '密码登录')}</div>
    <p class="entry-sub" id="kx-gate-form-sub">${mode === 'otp' ? '未注册的手机号将自动创建账号' : '用手机号与密码登录'}</p>
    ${phoneField('kx-gate-phone', '请输入手机号')}
    <div id="kx-gate-otprow" ?hidden=${mode !== 'otp'}>
      ${codeField('kx-gate-code', '短信验证码', 'kx-gate-send', sendButton, () => void sendCode())}
    </div>
    <div id="kx-gate-pwwrap" ?hidden=${mode !== 'pw'}>${passwordField('kx-gate-pw', '密码', 'current-password', 'kx-gate-pweye')}</div>
    <button class="button primary wide entry-go" id="kx-gate-login" ?disabled=${busy}>${busyLabel(busy, '登录中…', '继续')}</button>
    <div class="entry-says" role="alert">
      <p class="entry-message ${message?.good ? 'good' : ''}" id="kx-gate-err" ?hidden=${!message}>
        ${message?.action ? html`<button type="button" class="text-link" @click=${message.action}>${message.text}</button>` : message?.text}
      </p>
    </div>
    <div id="kx-gate-forgotrow" ?hidden=${mode !== 'pw'}>
      <button
        type="button"
        class="button quiet wide"
        id="kx-gate-forgot"
        @click=${() => agreed() && openForgotPassword({ phone: value('kx-gate-phone').trim(), enter })}
      >
        忘记密码
      </button>
    </div>
    <div class="entry-agree" id="kx-gate-agreebox">
      <label><input type="checkbox" id="kx-gate-agree" @change=${ticked} /><span>我已阅读并同意</span></label
      ><button type="button" class="text-link" id="kx-gate-priv" @click=${() => openLegal('privacy')}>《隐私政策》</button>与<button
        type="button" class="text-link" id="kx-gate-terms" @click=${() => openLegal('terms')}>《用户协议》</button>
    </div>
  </form>`;

  const waiting = (text: string, id?: string) =>
    html`<p class="entry-wait" id=${id ?? nothing}><span class="kx-spin"></span>${told(text)}</p>`;
  const screens: { [name in Screen]: () => TemplateResult } = {
    form,
    // Some carrier pages don't report that they were closed, so there is a way out.
    'one-key': () => html`${waiting('正在打开本机号登录…', 'kx-gate-loading')}
      <button type="button" class="button quiet wide" @click=${showForm}>验证码登录</button>`,
    'signing-in': () => waiting('正在登录…'),
    entering: () => waiting('登录成功，正在进入…'),
  };

  const findKept = async () => {
    kept = await atSignIn.kept().catch(() => undefined);
    paint();
  };
  on('unsent-changed', () => void findKept());
  void findKept();

  // Before the user's consent, the consent dialog does this. The user may have agreed while this module was loading.
  if (!loadTokens().access && !consentStep()) void runOneKey();
  else paint();
  return () => void runOneKey();
}

const BARS = [10, 16, 22, 14, 28, 20, 34, 24, 38, 30, 40, 40, 30, 38, 24, 34, 20, 28, 14, 22, 16, 10];

const hero = (kept?: string) => html`<header class="entry-hero">
  <span class="entry-mark">${icon('microphone')}</span>
  <div class="entry-wave" aria-hidden="true">${BARS.map((height) => html`<i style="height:${height}px"></i>`)}</div>
  <h1>Odalen Halvane</h1>
  ${kept ? html`<p class="kept">${icon('check')}${told(kept)}</p>` : html`<p>专心谈话，其余交给我们</p>`}
</header>`;
