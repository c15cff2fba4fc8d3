/*
 * Shows the state of the last recording from `pending-changed` events alone. The latest accepted
 * event is kept in `step`, inside `enter`, so each visit starts without a card. `content` picks
 * the view by the event's state, and its buttons dismiss the card, open the record or have it
 * processed again.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { App, icon, on, openRecord, reprocess, toast, type Visit } from '../../core';
import { keepDrawn } from '../../core/older/drawn';
import { pending, type PendingEvent } from '../../pipeline';
import './made-of-it.css';

// What becomes of the recording that was just ended: under way, made, or failed.

export function enter(visit: Visit): void {
  let step: PendingEvent | undefined;
  const dismiss = () => {
    step = undefined;
    // `draw` is declared further down; that works because `dismiss` is first called by a click or
    // an event, after `enter` is through.
    draw();
  };
  const retry = async ({ recId }: PendingEvent) => {
    try {
      // `recId` is there: the retry button belongs to "tr_failed", and the listener drops such an
      // event without an id.
      pending.enqueue(await reprocess(recId!, 'everything'));
    } catch {
      toast('这次没能重新整理，原音仍在，请稍后再试');
    }
  };
  const content = ({ state, sub, pct = 0, remainText, decisions = 0, todos = 0 }: PendingEvent): TemplateResult => {
    // Keeps the event that was drawn, so a button acts on that recording even if `step` has
    // changed since.
    const now = step!;
    if (state === 'done') {
      return html`${icon('check')}<h2>本次纪要已生成</h2>
        <p>${todos} 个待办 · ${decisions} 个决策</p>
        <div class="sheet-buttons">
          <button type="button" class="button" @click=${dismiss}>留在这里再录一段</button>
          <button type="button" class="button primary" @click=${() => openRecord(now.recId)}>查看本次纪要</button>
        </div>`;
    }
    if (state === 'tr_failed') {
      return html`${icon('warning')}<h2>转写失败</h2>
        <p>可重试或稍后再试 · 录音已安全保存</p>
        <div class="sheet-buttons">
          <button type="button" class="button" @click=${dismiss}>回列表</button>
          <button type="button" class="button primary" @click=${() => retry(now)}>重试转写</button>
        </div>`;
    }
    // Any other state counts as under way. The bar stops at 92 %, so it never looks finished
    // before "done" arrives.
    return html`${icon('microphone')}<h2>正在转写本次录音</h2>
      <p>${sub}</p>
      <div id="kxProcEta"><span class="bar"><i class="fill" style="width: ${Math.min(92, pct)}%"></i></span><small class="label">${remainText}</small></div>`;
  };
  const draw = keepDrawn(visit, () => (step ? html`<section class="card" role="status">${content(step)}</section>` : nothing));
  on('pending-changed', (news) => {
    // Where it stands, not that it is no longer followed.
    if (!news.state || news.state === 'gone' || (!news.recId && news.state !== 'uploading')) return;
    step = news;
    draw();
  }, visit.signal);
  on('recording-changed', () => App.recording && dismiss(), visit.signal);
}
