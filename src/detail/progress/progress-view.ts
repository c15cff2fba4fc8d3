/*
 * Turns a `Progress` into the heading and body shown while minutes are being made. It keeps no
 * state: the countdown and the blinking card are worked out from the clock at each repaint, which
 * the progress module triggers every second. A failure replaces the bar and countdown with an
 * explanation, and brings the steps card to the transcript tab too.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { fmtPosition, icon } from '../../core';
import { pending, totalSeconds } from '../../pipeline';
import { told } from '../../core/ui/told';
import type { Tab } from '../shown';
import { retryProcessing, type Progress } from './progress';
import { stepList } from './steps';
import { titleFrom } from './texts';
import './progress.css';

export function progressHead({ title, draft, dur, failure, sub, kind }: Progress): { title: string; facts: string } {
  // A failure outranks `sub`, which outranks the default for the kind. An unknown duration (0)
  // drops out, leaving the status without a separator.
  const status = failure ? '这次还没生成' : sub || (kind === 'import' ? '处理中' : '纪要生成中');
  const parts = [dur ? fmtPosition(dur) : '', status].filter(Boolean);
  return { title: title || titleFrom(draft), facts: (kind === 'import' ? parts.reverse() : parts).join(' · ') };
}

export function progressBody(of: Progress, tab: Tab): TemplateResult {
  return html`
    ${of.safe ? html`<p class="gen-safe">${icon('check')}${of.safe}</p>` : nothing}
    ${tab === 'transcript' && !of.failure ? nothing : stepsCard(of)}
    ${tab === 'transcript' ? draftCard(of) : comingCards(of)}
  `;
}

function stepsCard(of: Progress): TemplateResult {
  // Alternates with each full second: 3.4 seconds after the start gives 3 % 2 = 1, so lit; at 4
  // seconds it is 0.
  const isLit = Math.floor((Date.now() - of.since) / 1000) % 2;
  return html`<section class="card ${isLit ? 'lit' : ''}">
    ${of.source ? html`<p class="gen-source"><span>来源文件</span><b>${of.source}</b></p>` : nothing}
    ${stepList({ ...of, isFailed: of.failure !== null })}
    ${of.failure
      ? failureText(of, of.failure)
      : html`${of.pct === null ? nothing : html`<progress class="gen-bar" max="100" .value=${of.pct} aria-label="处理进度"></progress>`}
          <p class="gen-eta">${of.eta || html`预计还需约 <b>${secondsLeft(of)}</b>s · 可先切「转写」读实时稿，或随时离开——好了会通知你`}</p>`}
  </section>`;
}

/** Estimated like the recording's row in the lists, whose time is in tens and never grows, even when the clock is set back. */
function secondsLeft({ recId, dur, since }: Progress): number {
  const entry = pending.get(recId);
  // Without a queue entry, the total comes from the duration: 600 seconds give 54, while 3000 give
  // 246, cut to 180.
  const total = entry ? totalSeconds(entry.durationSec, entry.etaSec) : Math.min(180, Math.max(5, 6 + 0.08 * dur));
  // With a total of 54 and no earlier figure, the cap is 63. A clock set back by 100 seconds would
  // otherwise show 154.
  const most = (entry?._lastRemain ?? total) + 9;
  // Stays at 1 when the work outlasts the estimate.
  return Math.max(1, Math.ceil(Math.min(most, total - (Date.now() - since) / 1000)));
}

function failureText(of: Progress, { reason, text }: NonNullable<Progress['failure']>): TemplateResult {
  // This reason ends without a retry button, and any `text` passed along is ignored.
  if (reason === 'no_valid_audio') {
    return html`<p class="gen-failed">${told(
      of.kind === 'import'
        ? '这个文件里没有识别到足够的说话内容。来源文件不会被修改，可以换一个文件再试。'
        : '这段录音暂时没有识别出足够的说话内容。原音已经保存，可以先回听确认，再决定是否重新录制。',
    )}</p>`;
  }
  // Only a running retry disables the button; after a refusal it can still be pressed.
  const label = { offered: '再试一次', running: '正在重试…', refused: '重试' }[of.retry];
  return html`<p class="gen-failed">${told(text || '这次处理还没有完成，录音和已有内容都已保存。')}</p>
    <button type="button" class="button primary wide" ?disabled=${of.retry === 'running'} @click=${retryProcessing}>${label}</button>`;
}

/** Placeholders for the minutes. An import has a single one, since its template isn't known yet. */
function comingCards({ kind, failure }: Progress): TemplateResult | typeof nothing {
  if (failure) return nothing;
  if (kind === 'import') return html`<section class="card gen-coming"><h2>纪要</h2><p>转写完成后自动整理</p></section>`;
  return html`${['概览', '关键决策', '待办'].map(
    (name) =>
      html`<section class="card gen-coming"><h2>${name}</h2><div class="skeleton"></div><div class="skeleton short"></div></section>`,
  )}`;
}

function draftCard({ draft, failure }: Progress): TemplateResult | typeof nothing {
  // After a failure, captions collected so far stay readable; with none, the card is left out, as
  // its waiting line would promise text.
  if (failure && !draft) return nothing;
  return html`<section class="card gen-draft">
    <h2>实时稿${failure ? '' : ' · 终稿生成中'}</h2>
    ${draft ? html`<p>${draft}</p>` : html`<p class="none">转写生成中…</p>`}
  </section>`;
}
