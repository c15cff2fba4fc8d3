/*
 * Draws a banner for the active recording while its enrichment is 'processing', and a different
 * one once that has failed or takes longer than `PATIENCE_MS`.
 */
import { html, nothing } from 'lit-html';
import { App, on, type Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import './enrich-banner.css';

const PATIENCE_MS = 150_000;

/** A banner while the service still works on the open recording. The screen itself follows that work and shows its results. */
export function enter(visit: Visit): void {
  let followed: string | undefined;
  let isLate = false;
  let timer = 0;
  const draw = keepDrawn(visit, () => {
    const state = App.activeRecord?.enrichment_status;
    if (state === 'failed' || (state === 'processing' && isLate)) return html`<p class="kx-enrich-banner failed">深度分析暂未完成，下拉刷新可重试</p>`;
    return state === 'processing' ? html`<p class="kx-enrich-banner"><i class="kx-spin"></i>AI 正在深度分析：洞察 · 关系图谱 · 承诺跟进…</p>` : nothing;
  });
  const follow = () => {
    const { id, enrichment_status } = App.activeRecord ?? {};
    const now = enrichment_status === 'processing' ? id : undefined;
    // Further changes to the same recording leave the timer running, so the 150 seconds count from
    // when its processing was first seen. Another recording, or the end of processing, resets it.
    if (now !== followed) {
      clearTimeout(timer);
      followed = now;
      isLate = false;
      if (now) timer = window.setTimeout(() => {
        isLate = true;
        draw();
      }, PATIENCE_MS);
    }
    draw();
  };
  on('record-changed', follow, visit.signal);
  // Otherwise the timer could still fire and draw after the visit has ended.
  visit.signal.addEventListener('abort', () => clearTimeout(timer));
  follow();
}
