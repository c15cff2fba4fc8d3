/*
 * Opens a page with one pending draft of a recording, to be read and copied before the user goes
 * on to the confirmation screen. Without a recording or a draft, the user is sent to that screen
 * directly, with a message that says why.
 */
import { html, nothing } from 'lit-html';
import { beginningOf, icon, navigateTo, toast, type Recording } from '../../core';
import { copyText } from '../../core/device/copy-text';
import { draftOf } from '../../core/drafts/draft';
import { tagText } from '../../core/ui/ai-mark';
import { openPage } from '../../core/ui/page';
import { pendingDrafts } from '../summary/drafts';
import './draft.css';

/**
 * The first name is the e-mail tool; the page's title depends on this order.
 */
const MESSAGES = ['draft_external_email', 'draft_im_message'];

/** Shows a draft that awaits the user's decision in full. Sending it is left to the confirmation screen. */
export async function showDraft(record?: Recording): Promise<void> {
  const leaveWith = (why: string) => {
    toast(why);
    navigateTo('confirm');
  };
  if (!record?.id) return leaveWith('暂无待确认草稿');
  const found = await pendingDrafts(record.id).catch(() => undefined);
  // A failed request isn't the same as an empty list: the user stays here and can try again.
  if (!found) return toast('草稿加载失败，请重试');
  // Prefers a message to other kinds of drafts, and otherwise takes the first one.
  const draft = found.find(({ tool_name }) => MESSAGES.includes(tool_name)) ?? found[0];
  if (!draft) return leaveWith('本次录音暂无待确认草稿');

  const { tool_name, risk } = draft;
  const { to, subject, body } = draftOf(draft);
  const confirm = () => {
    // `page` is assigned further down, which is fine because this runs only on a click.
    page.close();
    navigateTo('confirm');
  };
  const page = openPage(
    { title: tool_name === MESSAGES[0] ? '邮件草稿' : '消息草稿', sub: beginningOf(subject || record.title || '', 20), name: 'kx-zdraft' },
    html`<p class="warning">${icon('warning')}${risk === 'L2' ? '高风险外发' : '外发内容'} · 确认后才会发给对方</p>
      <section class="card">
        ${to ? html`<p class="line"><small>收件人</small>${to}</p>` : nothing}
        ${subject ? html`<p class="line"><small>主题</small>${subject}</p>` : nothing}
        <p class="kx-zdraft-body">${body}</p>
      </section>
      <div class="sheet-buttons">
        <button type="button" class="button" data-zd="copy" @click=${() => copyText(tagText(body), '已复制草稿')}>复制</button>
        <button type="button" class="button primary" data-zd="confirm" @click=${confirm}>去确认发送</button>
      </div>`,
  );
}
