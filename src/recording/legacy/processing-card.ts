/*
 * Draws the card that follows a recording after its end, from transcription to the finished notes
 * or a failure. State is held in `progress` for the whole module and changed through `show`, which
 * also redraws. Events of the pending queue are translated by `follow`; the exported `enter…`
 * functions set a state directly. `enter` connects the card to a visit and ends its timer and
 * listeners with it. `retry` either has an existing record transcribed again or sends the upload
 * queue.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { App, beginningOf, countOf, fmtPosition, icon, on, openRecord, recordings, toast } from '../../core';
import type { Recording, Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { whenUserLeaves } from '../../net';
import { pending, transcribeAgain, uploadQueue, type PendingEvent } from '../../pipeline';
import './processing-card.css';

// The progress of the last recording: transcribing, ready or failed. The pending queue reports it, or a script outside
// the bundle through `kxTxHero`.

type Progress =
  /** Without a `step` from the queue, the shown progress is estimated from the time. */
  | { is: 'transcribing'; since: number; step?: PendingEvent }
  | { is: 'ready'; record?: Recording }
  | { is: 'failed'; why: string; recId?: string };

const STEPS = ['音频已收齐 · 上传到云端', '语音识别转文字 · AI 推断说话人', '抽取决策 · 待办 · 实体', '生成纪要 · 关联我的记忆'];
/**
 * Also sets the pace of redrawing: the timer in `enter` runs four times per step.
 */
const STEP_MS = 2800;
const USUAL_MS = 14_000;
/** The estimate never reaches 100 %. */
const MAX_PERCENT = 92;
const MAX_REASON_LENGTH = 220;

/**
 * Undefined means that no card is drawn.
 */
let progress: Progress | undefined;
let draw: () => void = () => undefined;

function show(next: Progress | undefined): void {
  progress = next;
  draw();
}

export const enterTranscribing = () => show({ is: 'transcribing', since: Date.now() });
export const enterReady = (record?: Recording) => show({ is: 'ready', record });
export const enterFailed = (why = '') => show({ is: 'failed', why });
export const dismiss = () => show(undefined);

// The state would otherwise outlive the visit, as no visit's end clears it.
whenUserLeaves(dismiss);

/**
 * The order of the checks matters. "uploading" followed by "gone" becomes a failure without a
 * record id, so `retry` scans the upload queue; the second check would have dropped that event.
 * "gone" after "done" changes nothing.
 */
function follow(step: PendingEvent): void {
  const { recId, state } = step;
  // An upload that ends without a record has failed.
  if (state === 'gone' && progress?.is === 'transcribing' && progress.step?.state === 'uploading') return enterFailed();
  // Otherwise "gone" means that the recording is no longer followed: the card keeps its last state.
  if (!state || state === 'gone' || (!recId && state !== 'uploading')) return;
  // The event's own data comes first, as `recordings` may not hold the record. If neither has it,
  // the card is still shown, but without counts.
  if (state === 'done') enterReady(step.data ?? recordings.get(recId!));
  else if (state === 'tr_failed') show({ is: 'failed', why: '', recId });
  else show({ is: 'transcribing', since: Date.now(), step });
}

export function enter(visit: Visit): void {
  draw = keepDrawn(visit, () => (progress ? html`<section class="card">${content(progress)}</section>` : nothing));
  on('pending-changed', follow, visit.signal);
  on('recording-changed', () => App.recording && dismiss(), visit.signal);
  // Redraws only while the progress is estimated; a reported step stays as it is until the next
  // event.
  const timer = setInterval(() => progress?.is === 'transcribing' && !progress.step && draw(), STEP_MS / 4);
  visit.signal.addEventListener('abort', () => clearInterval(timer));
}

function content(now: Progress): TemplateResult {
  if (now.is === 'transcribing') {
    // A reported step wins over the estimate. Either way the bar stops at `MAX_PERCENT`, even if
    // the queue reports 100.
    const { sub, pct, remainText } = now.step ?? estimate(Date.now() - now.since);
    return html`${icon('microphone')}<h2>正在转写本次录音</h2>
      <p>${sub}</p>
      <div id="kxProcEta">
        <span class="bar"><i class="fill" style="width: ${Math.min(MAX_PERCENT, pct ?? 0)}%"></i></span>
        <small class="label">${remainText}</small>
      </div>`;
  }
  if (now.is === 'ready') {
    return html`${icon('check')}<h2>本次纪要已生成</h2>
      <p>点开查看完整纪要 · 待办 · 决策</p>
      <p class="stats">${countsOf(now.record).map((text) => html`<span class="chip">${text}</span>`)}</p>
      ${buttons('留在这里再录一段', '查看本次纪要', () => openRecord(now.record?.id ?? App.activeId ?? undefined))}`;
  }
  // Only "failed" is left here. An empty `why`, as `follow` sets it, leaves out the line with the
  // reason.
  return html`${icon('warning')}<h2>转写失败</h2>
    <p>可重试或稍后再试 · 录音已安全保存</p>
    ${now.why ? html`<small class="err">${beginningOf(now.why, MAX_REASON_LENGTH)}</small>` : nothing}
    ${buttons('回列表', '重试转写', () => retry(now.recId))}`;
}

const buttons = (dismissLabel: string, actionLabel: string, action: () => unknown) => html`<div class="sheet-buttons">
  <button type="button" class="button" @click=${dismiss}>${dismissLabel}</button>
  <button type="button" class="button primary" @click=${action}>${actionLabel}</button>
</div>`;

/**
 * After 3.5 s: 3500 / 2800 is 1.25, so the second step is shown, at 23 %, with 10.5 s rounded up
 * to 11. The percentage isn't limited here but in `content`.
 */
function estimate(passed: number): PendingEvent {
  const left = Math.ceil((USUAL_MS - passed) / 1000);
  return {
    sub: STEPS[Math.floor(passed / STEP_MS) % STEPS.length],
    pct: (passed / USUAL_MS) * MAX_PERCENT,
    remainText: left > 0 ? `约 ${left}s` : '即将完成…',
  };
}

/**
 * Missing or zero values become empty strings, which the filter removes, so no chip is drawn for
 * them. Without a record there are no chips at all.
 */
function countsOf(record?: Recording): string[] {
  if (!record) return [];
  const { transcript, transcript_preview, summary, todos, decisions, duration_sec } = record;
  // White space is taken out before counting: "你好 世界" gives 4.
  const characters = [...(transcript || transcript_preview || summary || '').replace(/\s/g, '')].length;
  return [
    characters ? `${characters} 字` : '',
    todos ? `${countOf(todos)} 个待办` : '',
    decisions ? `${countOf(decisions)} 个决策` : '',
    duration_sec ? fmtPosition(Math.round(duration_sec)) : '',
  ].filter(Boolean);
}

/** Without a record id, the upload itself has failed: the queue is sent again. */
async function retry(recId?: string): Promise<void> {
  if (!recId) {
    dismiss();
    return void uploadQueue.scan('manual');
  }
  // Success only puts the job into the queue; the card moves on when an event arrives. A failure
  // leaves it as it is, ready for another try.
  try {
    pending.enqueue(await transcribeAgain(recId));
  } catch {
    toast('这次没能重新整理，原音仍在，请稍后再试');
  }
}
