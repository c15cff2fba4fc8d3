import { KestroAuth } from '../net';

/** A mainland mobile number without its country code. */
export function isPhone(text: string): boolean {
  return /^1[3-9]\d{9}$/.test(text);
}

export const isCode = (text: string) => /^\d{4,6}$/.test(text);

const WAIT_MS = 60_000;

/** The state of a button that sends a code. It counts down until another code may be requested. */
export class SmsCodeButton {
  private sending = false;
  private freeAt = 0;

  /** `changed`: runs whenever label or state may have changed. */
  constructor(private readonly changed: () => void) {}

  get label(): string {
    if (this.sending) return '发送中…';
    const left = Math.ceil((this.freeAt - performance.now()) / 1000);
    return left > 0 ? `${left}s` : '获取验证码';
  }

  get disabled(): boolean {
    return this.sending || performance.now() < this.freeAt;
  }

  /** Sends a code. Returns the message for the user. */
  async send(phone: string): Promise<{ sent: boolean; text: string }> {
    this.sending = true;
    this.changed();
    const reply = await KestroAuth.sendSms(phone).catch(() => undefined);
    this.sending = false;
    // A refusal with a `ttl_sec` means that the previous code is still valid.
    const sent = reply?.ok === true || reply?.ttl_sec !== undefined;
    if (sent) this.countDown();
    this.changed();
    if (sent) return { sent, text: '验证码已发送' };
    return { sent, text: reply ? '验证码暂时没能发送，请稍后再试' : '网络有点慢，请稍后再试' };
  }

  private countDown(): void {
    this.freeAt = performance.now() + WAIT_MS;
    const timer = setInterval(() => {
      if (!this.disabled) clearInterval(timer);
      this.changed();
    }, 1000);
  }
}
