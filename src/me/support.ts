import { html } from 'lit-html';
import { LAYER, openSheet, toast } from '../core';
import { copyText } from '../core/copy-text';
import { SUPPORT_EMAIL } from './deployment';
import './support.css';

/** Opens the user's own mail program; the page stays. */
export function writeToSupport(subject: string, body = ''): void {
  location.href = `mailto:${SUPPORT_EMAIL}?subject=${encodeURIComponent(subject)}${body && `&body=${encodeURIComponent(body)}`}`;
}

export function contactSupport(): void {
  const sheet = openSheet(
    { title: '联系客服', icon: 'chat', name: 'support', layer: LAYER.abovePages },
    html`<p class="support-hours">工作日 9:00–18:00 · 通常一个工作日内回复。也可直接发邮件给我们。</p>
      <p class="support-address">${SUPPORT_EMAIL}</p>
      <div class="support-buttons">
        <button type="button" class="button" id="kx-cs-copy" @click=${() => copyText(SUPPORT_EMAIL, '已复制客服邮箱', '复制失败，请长按邮箱复制')}>复制邮箱</button>
        <button
          type="button"
          class="button primary"
          id="kx-cs-mail"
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

/** Reports a recording, or anything when no id is given: in the app where that is possible, else by mail. */
export function reportContent(recordId = ''): void {
  if (window.__kxReportSheet) return void window.__kxReportSheet({ ref_id: recordId, scene: recordId ? 'record' : 'user_report' });
  writeToSupport(
    '内容举报 / 反馈 · Odalen',
    [`举报内容ID：${recordId || '（未指定）'}`, '举报类型（违法/不实/侵权/其他）：', '问题描述：', '', '我们会尽快核查处理。'].join('\n'),
  );
  toast(`已打开举报邮件，或直接联系 ${SUPPORT_EMAIL}`);
}
