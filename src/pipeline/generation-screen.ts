import { html, nothing, render, type TemplateResult } from 'lit-html';
import { App, fmtPosition, icon, navigateBack, navigateTo, on, publish, toast, viewElement, type Record } from '../core';
import { API } from '../net';
import { reasonOf, STEPS, stepLine, titleFrom, type FailureReason } from './generation-texts';
import { pending } from './pending-queue';
import { reprocess } from './reprocess';
import type { PendingEntry, PendingEvent } from './types';
import { totalSeconds } from './waiting-time';
import './generation-screen.css';

// Stands in the summary view while a recording's minutes are being made. One at a time; leaving the view ends it,
// the work goes on without it.

export interface ScreenOptions {
  recId?: string;
  kind?: 'rec' | 'import';
  title?: string;
  dur?: number;
  /** Status part of the subtitle. */
  sub?: string;
  steps?: readonly string[];
  /** Name and size of an imported file. */
  source?: string;
  /** A line of reassurance above the steps. */
  safe?: string;
  /** A fixed text in place of the countdown. */
  eta?: string;
  onRetry?: () => unknown;
}

interface Screen extends ScreenOptions {
  recId: string;
  dur: number;
  draft: string;
  tab: 'minutes' | 'transcript';
  step: number;
  note: string;
  pct: number | null;
  failure: { reason: FailureReason; text: string } | null;
  retry: 'offered' | 'running' | 'refused';
  /** When the service's work began; the countdown runs from there. */
  since: number;
  element: HTMLElement;
  audio: HTMLAudioElement;
  scope: AbortController;
}

let screen: Screen | null = null;

function start(options: ScreenOptions = {}): void {
  close();
  const recId = options.recId ?? '';
  const element = document.createElement('div');
  element.className = 'kx-zdt kx-zdt-gen';
  const mine: Screen = {
    ...options,
    recId,
    dur: options.dur || 0,
    draft: pending.draft(recId),
    tab: 'minutes',
    step: 0,
    note: '',
    pct: null,
    failure: null,
    retry: 'offered',
    since: pending.get(recId)?.startedAt ?? Date.now(),
    element,
    audio: new Audio(),
    scope: new AbortController(),
  };
  screen = mine;
  App.summaryMode = 'detail';
  navigateTo('summary');
  const view = viewElement('summary');
  view.classList.remove('is-list-mode');
  view.prepend(element);
  document.documentElement.classList.add('kx-genscreen-on');

  const { signal } = mine.scope;
  on('view-entered', ({ view }) => view !== 'summary' && close(), signal);
  on('record-changed', followOpenRecord, signal);
  on('pending-changed', followQueue, signal);
  for (const event of ['timeupdate', 'play', 'pause', 'loadedmetadata']) mine.audio.addEventListener(event, paint, { signal });
  const clock = setInterval(paint, 1000);
  signal.addEventListener('abort', () => clearInterval(clock));
  paint();
}

/** Gives the view back to the record's detail. */
function close(): void {
  if (!screen) return;
  const { scope, audio, element } = screen;
  screen = null;
  scope.abort();
  audio.pause();
  element.remove();
  document.documentElement.classList.remove('kx-genscreen-on');
}

function followOpenRecord(record: Record | null): void {
  if (!screen?.recId) return;
  if (App.activeId !== screen.recId) close();
  else offerStoredSound(record);
}

/** After a restart the sound of the page is gone; the service has it. */
function offerStoredSound(record: Record | null): void {
  if (screen?.audio.src || record?.id !== screen?.recId || !record?.metadata?.audio_path) return;
  attachAudio(API.audioGet(record.id), record.duration_sec);
}

function followQueue({ recId, state, remainText, pct, expired }: PendingEvent): void {
  if (!screen?.recId) return;
  if (expired && pending.get(screen.recId)?.expiredAt) return fail('service_failed');
  if (recId !== screen.recId) return;
  if (state === 'gone') {
    if (!screen.failure) abort();
  } else if (remainText === undefined) {
    // A readable draft changes nothing here.
  } else if (state === 'transcribing') step(2, `生成转写 · ${remainText}`, pct);
  else if (state === 'summarizing') step(3, `整理纪要 · ${remainText}`, pct);
  else if (state === 'done') void done(recId);
  else if (state === 'tr_failed') fail('service_failed');
}

/** Never moves back. */
function step(index: number, note = '', pct?: number): void {
  if (!screen) return;
  Object.assign(screen, { step: Math.max(screen.step, Math.min(3, index)), note, pct: percent(pct), failure: null });
  paint();
}

function progress(note?: string, pct?: number, sub?: string): void {
  if (!screen) return;
  Object.assign(screen, { note: note || screen.note, pct: percent(pct) ?? screen.pct, sub: sub || screen.sub });
  paint();
}

const percent = (value?: number) => (value !== undefined && value >= 0 ? Math.min(100, value) : null);

function attachAudio(url: string, seconds?: number): void {
  if (!screen || !url) return;
  screen.audio.preload = 'none';
  screen.audio.src = url;
  if (seconds) screen.dur = seconds;
  paint();
}

/** The record's detail takes over, with the minutes. */
async function done(recId?: string): Promise<void> {
  const finished = screen;
  if (recId && App.activeRecord?.id !== recId) await App.setActive(recId);
  if (screen === finished) close();
}

function fail(reason?: string, text = ''): void {
  if (!screen) return;
  Object.assign(screen, { failure: { reason: reasonOf(reason), text }, retry: 'offered' });
  paint();
}

function abort(): void {
  if (!screen) return;
  close();
  navigateTo('rec');
}

async function retry(): Promise<void> {
  const retried = screen;
  if (!retried) return;
  if (!retried.recId && !retried.onRetry) return toast('已录内容在后台重传中，完成后消息中心通知');
  retried.retry = 'running';
  paint();
  try {
    if (retried.onRetry) await retried.onRetry();
    else await makeAgain(retried);
  } catch {
    retried.retry = retried.onRetry ? 'offered' : 'refused';
  }
  paint();
}

async function makeAgain(retried: Screen): Promise<void> {
  const { recId, kind, title, dur, draft } = retried;
  const record = await reprocess(recId, 'everything');
  Object.assign(retried, { step: 1, failure: null, since: Date.now() });
  pending.enqueue({ ...record, title: record.title || title, duration_sec: record.duration_sec || dur }, kind, { draft });
}

function paint(): void {
  if (screen) render(layer(screen), screen.element);
}

function layer(of: Screen): TemplateResult {
  const tab = (name: string, id: Screen['tab']) => html`<button
    type="button"
    role="tab"
    class=${of.tab === id ? 'on' : ''}
    aria-selected=${of.tab === id}
    @click=${() => {
      of.tab = id;
      paint();
    }}
  >
    ${name}
  </button>`;
  const status = of.failure ? '' : of.sub || (of.kind === 'import' ? '处理中' : '纪要生成中');
  const parts = [of.dur ? fmtPosition(of.dur) : '', status].filter(Boolean);
  return html`
    <header class="kx-zdt-dh">
      <button type="button" class="icon-button bk" aria-label="返回" @click=${() => navigateBack('rec')}>${icon('back')}</button>
      <div class="tt">
        <h1 class="t1">${of.title || titleFrom(of.draft)}</h1>
        <p class="t2">${(of.kind === 'import' ? parts.reverse() : parts).join(' · ')}</p>
      </div>
      <button type="button" class="act" disabled>导出</button>
    </header>
    <div class="kx-zdt-tabs" role="tablist">
      ${tab('纪要', 'minutes')}${tab('转写', 'transcript')}<button type="button" role="tab" aria-selected="false" disabled>问答</button>
    </div>
    <div class="kx-zdt-scr" role="tabpanel">
      ${of.safe ? html`<p class="gen-safe">${icon('check')}${of.safe}</p>` : nothing}
      ${of.tab === 'minutes' ? html`${stepsCard(of)}${comingCards(of)}` : draftCard(of.draft)}
    </div>
    ${playBar(of)}
  `;
}

function stepsCard(of: Screen): TemplateResult {
  return html`<section class="card gen-steps">
    ${of.source ? html`<p class="gen-source"><span>来源文件</span><b>${of.source}</b></p>` : nothing}
    <ol>
      ${(of.steps ?? STEPS).map((name, index) => {
        const { state, glyph, text } = stepLine(index, of.step, of.failure !== null, of.note);
        return html`<li class=${state}><i aria-hidden="true">${glyph}</i><span>${name}</span><small>${text}</small></li>`;
      })}
    </ol>
    ${of.failure
      ? failureText(of, of.failure)
      : html`${of.pct === null ? nothing : html`<progress class="gen-bar" max="100" .value=${of.pct} aria-label="处理进度"></progress>`}
          <p class="gen-eta">${of.eta || html`预计还需约 <b>${secondsLeft(of)}</b>s · 可先切「转写」读实时稿，或随时离开——好了会通知你`}</p>`}
  </section>`;
}

/** From the same figures as the recording's row in the lists. */
function secondsLeft({ recId, dur, since }: Screen): number {
  const entry = pending.get(recId);
  const total = entry ? totalSeconds(entry.durationSec, entry.etaSec) : Math.min(180, Math.max(5, 6 + 0.08 * dur));
  return Math.max(1, Math.ceil(total - (Date.now() - since) / 1000));
}

function failureText(of: Screen, { reason, text }: NonNullable<Screen['failure']>): TemplateResult {
  if (reason === 'no_valid_audio') {
    return html`<p class="gen-failed" role="status">
      ${of.kind === 'import'
        ? '这个文件里没有识别到足够的说话内容。来源文件不会被修改，可以换一个文件再试。'
        : '这段录音暂时没有识别出足够的说话内容。原音已经保存，可以先回听确认，再决定是否重新录制。'}
    </p>`;
  }
  const label = { offered: '再试一次', running: '正在重试…', refused: '重试' }[of.retry];
  return html`<p class="gen-failed" role="status">${text || '这次处理还没有完成，录音和已有内容都已保存。'}</p>
    <button type="button" class="button" ?disabled=${of.retry === 'running'} @click=${retry}>${label}</button>`;
}

/** Where the minutes will stand. An import shows no more than one: its form is not known yet. */
function comingCards({ kind, failure }: Screen): TemplateResult | typeof nothing {
  if (failure) return nothing;
  if (kind === 'import') return html`<section class="card gen-coming"><h2>纪要</h2><p>转写完成后自动整理</p></section>`;
  return html`${['概览', '关键决策', '待办'].map(
    (name) => html`<section class="card gen-coming"><h2>${name}</h2><div class="skeleton"></div><div class="skeleton short"></div></section>`,
  )}`;
}

function draftCard(draft: string): TemplateResult {
  return html`<section class="card gen-draft">
    <h2>实时稿 · 终稿生成中</h2>
    ${draft ? html`<p>${draft}</p>` : html`<p class="none">转写生成中…</p>`}
  </section>`;
}

function playBar({ kind, audio, dur }: Screen): TemplateResult | typeof nothing {
  const hasAudio = Boolean(audio.src);
  if (kind === 'import' && !hasAudio) return nothing;
  const total = Number.isFinite(audio.duration) ? audio.duration : dur;
  const toggle = () => (audio.paused ? void audio.play().catch(() => undefined) : audio.pause());
  return html`<button type="button" class="gen-play" ?disabled=${!hasAudio} aria-label=${audio.paused ? '播放录音' : '暂停播放'} @click=${toggle}>
    ${icon(audio.paused ? 'play' : 'pause')}
    <progress max="1" .value=${total ? Math.min(1, audio.currentTime / total) : 0} aria-hidden="true"></progress>
    <span>${fmtPosition(audio.currentTime)} / ${fmtPosition(total)}</span>
  </button>`;
}

/** Shows how far a recording that is waited for has come. */
export function showProgress({ recId, kind, title, durationSec, localAudio }: PendingEntry, reached: PendingEvent): void {
  start({ kind, recId, title, dur: durationSec });
  if (localAudio) attachAudio(localAudio.url, localAudio.dur || durationSec);
  else offerStoredSound(App.activeRecord);
  followQueue(reached);
}

const published = {
  active: () => screen !== null,
  owns: (recId: string) => screen !== null && (!screen.recId || screen.recId === recId),
  start,
  step,
  progress,
  attachAudio,
  done,
  fail,
  abort,
};

declare global {
  interface Window {
    __kxZdtGen: typeof published;
  }
}

publish({ __kxZdtGen: published });
