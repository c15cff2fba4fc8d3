/*
 * Offers the ways to reach support: a sheet with the address, a prepared mail and the report form.
 * All mail features depend on `hasAddress`. Without an address the sheet still opens and shows the
 * constant's text, but its buttons are disabled.
 */
import { html } from 'lit-html';
import { LAYER, toast } from '../core';
import { openSheet } from '../core/ui/sheet';
import { copyText } from '../core/device/copy-text';
import { openReport } from '../detail';
import { SUPPORT_EMAIL } from '../net';
import './support.css';

/** False if the operator hasn't set an address: the constant then contains an explanation. */
const hasAddress = SUPPORT_EMAIL.includes('@');

/** Opens the user's mail program. */
export function writeToSupport(subject: string): void {
  // This check is needed besides the disabled buttons, because the function is exported and can be
  // called without the sheet.
  if (!hasAddress) return toast('客服邮箱尚未公布');
  // The subject is encoded because characters such as & and # would otherwise end it early: "A &
  // B" becomes "A%20%26%20B".
  location.href = `mailto:${SUPPORT_EMAIL}?subject=${encodeURIComponent(subject)}`;
}

export function contactSupport(): void {
  const sheet = openSheet(
    { title: '联系客服', icon: 'chat', name: 'support', layer: LAYER.abovePages },
    html`<p class="support-hours">工作日 9:00–18:00 · 通常一个工作日内回复。也可直接发邮件给我们。</p>
      <p class="support-address">${SUPPORT_EMAIL}</p>
      <div class="support-buttons">
        <button
          type="button"
          class="button"
          id="kx-cs-copy"
          ?disabled=${!hasAddress}
          @click=${() => copyText(SUPPORT_EMAIL, '已复制客服邮箱', '复制失败，请长按邮箱复制')}
        >
          复制邮箱
        </button>
        <button
          type="button"
          class="button primary"
          id="kx-cs-mail"
          ?disabled=${!hasAddress}
          @click=${() => {
            writeToSupport('Odalen 咨询 / 反馈');
            sheet.close();
          }}
        >
          发邮件
        </button>
      </div>`,
  );
}

/** Reports a recording, or other content if no id is given. */
export function reportContent(recordId = ''): void {
  // The scene follows from the id: a recording's id gives 'record', the default gives
  // 'user_report'.
  openReport({ ref_id: recordId, scene: recordId ? 'record' : 'user_report' });
}
