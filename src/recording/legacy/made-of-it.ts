/*
 * Shows a card on what becomes of the last recording. Queue events pass through `follow`, and
 * calls from elsewhere through the `enter…` functions; both end in `turnTo`, which stores the
 * state in `act` and redraws. `act` belongs to the module, so it outlives a visit, while `enter`
 * ties the drawing and the listeners to one visit. While no event has told the progress, `guess`
 * derives it from the time passed.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { App, beginningOf, countOf, fmtPosition, icon, on, openRecord, recordings, reprocess, toast, type Recording, type Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { whenUserLeaves } from '../../net';
import { offlineQueue, pending, type PendingEvent } from '../../pipeline';
import './made-of-it.css';

// What becomes of the recording that was just ended: under way, made, or failed. The pending queue tells; scripts
// outside the bundle may do so as well, through `kxTxHero`.

type Act =
  /** `news` is missing when nobody knows how far it is: the time that has passed stands for that. */
  | { is: 'transcribing'; since: number; news?: PendingEvent }
  | { is: 'ready'; record?: Recording }
  | { is: 'failed'; why: string; recId?: string };

const STEPS = ['音频已收齐 · 上传到云端', '语音识别转文字 · AI 推断说话人', '抽取决策 · 待办 · 实体', '生成纪要 · 关联我的记忆'];
const STEP_MS = 2800;
const USUAL_MS = 14_000;
/** The rest is left for the real end. */
const MOST = 92;
const LONGEST_REASON = 220;

let act: Act | undefined;
/**
 * Does nothing until `enter` has run; a state set before that is still kept in `act`.
 */
let draw: () => void = () => undefined;

/**
 * The one place that assigns `act`, so that the state and the drawn card can't drift apart.
 */
function turnTo(next: Act | undefined): void {
  act = next;
  draw();
}

export const enterTranscribing = () => turnTo({ is: 'transcribing', since: Date.now() });
export const enterReady = (record?: Recording) => turnTo({ is: 'ready', record });
export const enterFailed = (why = '') => turnTo({ is: 'failed', why });
export const dismiss = () => turnTo(undefined);

whenUserLeaves(dismiss);

function follow(news: PendingEvent): void {
  const { recId, state } = news;
  // Where it stands, not that it is no longer followed.
  if (!state || state === 'gone' || (!recId && state !== 'uploading')) return;
  // `recId` is certain here: the check above lets an event without one pass only while it is
  // uploading.
  if (state === 'done') enterReady(news.data ?? recordings.get(recId!));
  else if (state === 'tr_failed') turnTo({ is: 'failed', why: '', recId });
  else turnTo({ is: 'transcribing', since: Date.now(), news });
}

export function enter(visit: Visit): void {
  draw = keepDrawn(visit, () => (act ? html`<section class="card" role="status">${content(act)}</section>` : nothing));
  on('pending-changed', follow, visit.signal);
  // Only a recording that begins clears the card; the same event at the end of one must leave it.
  on('recording-changed', () => App.recording && dismiss(), visit.signal);
  // A guess changes with the clock alone, so it is redrawn every 700 ms. With news, the events do
  // the drawing.
  const timer = setInterval(() => act?.is === 'transcribing' && !act.news && draw(), STEP_MS / 4);
  visit.signal.addEventListener('abort', () => clearInterval(timer));
}

function content(now: Act): TemplateResult {
  if (now.is === 'transcribing') {
    // News may come without `pct`, which counts as 0. The cap is needed for the guess too, which
    // grows past `MOST` after 14 s.
    const { sub, pct, remainText } = now.news ?? guess(Date.now() - now.since);
    return html`${icon('microphone')}<h2>正在转写本次录音</h2>
      <p>${sub}</p>
      <div id="kxProcEta"><span class="bar"><i class="fill" style="width: ${Math.min(MOST, pct ?? 0)}%"></i></span><small class="label">${remainText}</small></div>`;
  }
  if (now.is === 'ready') {
    return html`${icon('check')}<h2>本次纪要已生成</h2>
      <p>点开查看完整纪要 · 待办 · 决策</p>
      <p class="stats">${countsOf(now.record).map((text) => html`<span class="chip">${text}</span>`)}</p>
      ${buttons('留在这里再录一段', '查看本次纪要', () => openRecord(now.record?.id ?? App.activeId ?? undefined))}`;
  }
  return html`${icon('warning')}<h2>转写失败</h2>
    <p>可重试或稍后再试 · 录音已安全保存</p>
    ${now.why ? html`<small class="err">${beginningOf(now.why, LONGEST_REASON)}</small>` : nothing}
    ${buttons('回列表', '重试转写', () => retry(now.recId))}`;
}

const buttons = (leave: string, goOn: string, action: () => unknown) => html`<div class="sheet-buttons">
  <button type="button" class="button" @click=${dismiss}>${leave}</button>
  <button type="button" class="button primary" @click=${action}>${goOn}</button>
</div>`;

/**
 * After 7 s: 7000 / 2800 is 2.5, so the third step is shown, with 46 % and 7 s left. From 11.2 s
 * on the steps start over, and from 14 s the text no longer names a number.
 */
function guess(passed: number): PendingEvent {
  const left = Math.ceil((USUAL_MS - passed) / 1000);
  return {
    sub: STEPS[Math.floor(passed / STEP_MS) % STEPS.length],
    pct: (passed / USUAL_MS) * MOST,
    remainText: left > 0 ? `约 ${left}s` : '即将完成…',
  };
}

function countsOf(record?: Recording): string[] {
  if (!record) return [];
  const { transcript, transcript_preview, summary, todos, decisions, duration_sec } = record;
  // An empty transcript falls through to the preview, then to the summary. Spreading counts code
  // points, so a character outside the basic plane counts once, not twice.
  const characters = [...(transcript || transcript_preview || summary || '').replace(/\s/g, '')].length;
  return [
    characters ? `${characters} 字` : '',
    todos ? `${countOf(todos)} 个待办` : '',
    decisions ? `${countOf(decisions)} 个决策` : '',
    duration_sec ? fmtPosition(Math.round(duration_sec)) : '',
  ].filter(Boolean);
}

/** Without a record, the recording never reached the service: what waits on the device is sent. */
async function retry(recId?: string): Promise<void> {
  if (!recId) {
    dismiss();
    return void offlineQueue.scan('manual');
  }
  // The card isn't touched here: it shows the failure until an event changes it, so after an error
  // the button can be pressed again.
  try {
    pending.enqueue(await reprocess(recId, 'everything'));
  } catch {
    toast('这次没能重新整理，原音仍在，请稍后再试');
  }
}
