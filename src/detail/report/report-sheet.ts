/*
 * Lets the user report content through a sheet: a reason to choose, an optional note, and a
 * request to the service. The state lives in the closure of `openReportSheet`. Choices and typing
 * go through `change`, which alters that state and then paints the whole form anew. `submit` goes
 * from filling to sending, then either to failed, where the form stays for another try, or to the
 * thanks that replace it.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, toast } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { typed } from '../../core/ui/typed';
import { API, ServiceError, SUPPORT_EMAIL } from '../../net';
import { create } from '../../net/create';
import './report.css';

export interface ReportOptions {
  /** The recording that is reported; without it the report is a general one. */
  ref_id?: string;
  /**
   * Shown under the sheet's heading only; it isn't part of the request.
   */
  title?: string;
  scene?: string;
}

const REASONS = [
  ['illegal', '违法违规信息'],
  ['false', '不实信息'],
  ['infringe', '侵犯他人权益'],
  ['other', '其他'],
] as const;

/**
 * The field's limit and the counter both count UTF-16 units, so an emoji such as 😀 takes two of
 * the 500.
 */
const MAX_NOTE = 500;

/** Reports improper content to the operator. No audio is sent. */
export function openReportSheet({ ref_id = '', title, scene = 'user_report' }: ReportOptions = {}): void {
  // Preselected, so that a report can't go out without a type. The rows compare with it by
  // identity, as both come from `REASONS`.
  let reason: (typeof REASONS)[number] = REASONS[0];
  /** The key of the typed note, which survives a closed sheet or page until it is sent or discarded. */
  const noteKey = `report ${ref_id}`;
  let state: 'filling' | 'sending' | 'failed' = 'filling';
  // Shown only in the failed state, so the text of an earlier failure disappears during the next
  // try.
  let why = '';
  const sheet = openSheet({ title: '举报内容', sub: title || '未指定具体内容（通用举报）', icon: 'flag', name: 'report' }, nothing);

  const change = (now: () => void) => () => {
    now();
    paint();
  };
  // The note is kept before the repaint, because the counter reads its length from `typed`.
  const write = (event: Event) => change(() => typed.keep(noteKey)(event))();
  const discard = () => {
    typed.forget(noteKey);
    sheet.close();
  };
  const paint = () => sheet.update(form());

  const form = (): TemplateResult => html`
    <h3 class="kx-lssec">举报类型</h3>
    <div role="radiogroup" aria-label="举报类型">
      ${REASONS.map((one) => {
        const isOn = one === reason;
        return html`<button
          type="button"
          role="radio"
          class="kx-lsrow kx-rep-row ${isOn ? 'on' : ''}"
          data-reason=${one[0]}
          aria-checked=${isOn}
          @click=${change(() => (reason = one))}
        >
          <span class="kx-lsname">${one[1]}</span><span class="kx-lscheck">${isOn ? icon('check') : nothing}</span>
        </button>`;
      })}
    </div>
    <h3 class="kx-lssec">补充说明 <small>（选填 · ${MAX_NOTE} 字内）</small></h3>
    <textarea
      class="field kx-rep-note"
      rows="3"
      maxlength=${MAX_NOTE}
      aria-label="补充说明"
      placeholder="描述一下问题出在哪里，便于我们定位…"
      .value=${typed.text(noteKey)}
      @input=${write}
    ></textarea>
    <p class="kx-rep-cnt">${typed.text(noteKey).length} / ${MAX_NOTE}</p>
    <p class="kx-rep-tip">提交后我们只记录<b>你填写的说明与这条内容的标识</b>用于核查，<b>不会因此上传录音原文</b>。</p>
    <p class="kx-exp-err" role="alert">${state === 'failed' ? why : nothing}</p>
    <div class="sheet-buttons">
      <button type="button" class="button" data-act="cancel" @click=${discard}>取消</button>
      <button
        type="button"
        class="button primary"
        data-act="submit"
        ?disabled=${state === 'sending'}
        @click=${submit}
      >
        ${{ filling: '提交举报', sending: '提交中…', failed: '重新提交' }[state]}
      </button>
    </div>
  `;

  async function submit(): Promise<void> {
    // Put together before the wait, so typing during the request doesn't change what is sent. The
    // second reason with a note of spaces only gives 【不实信息】（用户未填写补充说明）.
    const report = { ref_id, reason: `【${reason[1]}】${typed.text(noteKey).trim() || '（用户未填写补充说明）'}`, scene };
    change(() => (state = 'sending'))();
    try {
      await create(API.reports, report);
    } catch (error) {
      const isSignedOut = error instanceof ServiceError && (error.status === 401 || error.status === 403);
      state = 'failed';
      why = isSignedOut ? '请先登录后再提交举报。' : `提交没成功，请检查网络后重试；也可发邮件到 ${SUPPORT_EMAIL}。`;
      // With the sheet closed, the user would believe that the report was sent.
      if (sheet.signal.aborted) return toast(why);
      return paint();
    }
    // Reached only after success: a failed report keeps its note for the next try.
    typed.forget(noteKey);
    sheet.update(thanks(), { title: '举报已提交', sub: '我们将尽快核查处理', icon: 'check' });
  }

  const finish = () => {
    sheet.close();
    toast('举报已提交');
  };
  const thanks = () => html`
    <p class="kx-rep-tip">核查结果不单独通知。若需补充材料或申诉，请联系 <b>${SUPPORT_EMAIL}</b>。</p>
    <div class="sheet-buttons"><button type="button" class="button primary" data-act="done" @click=${finish}>完成</button></div>
  `;

  // The sheet was opened empty; this fills it, once the constants above are initialised.
  paint();
}
