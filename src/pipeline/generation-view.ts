/*
 * Draws the progress screen from a Screen object and changes none of it. generation-screen.ts
 * renders progressLayer again after each change and once a second, and lit-html updates only what
 * differs. The layer consists of a header, tabs, the steps or the draft, and a play bar that reads
 * the audio element directly. Taps on the tabs and on retry go back through the two ScreenActions.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { fmtPosition, icon, navigateBack } from '../core';
import { STEPS, stepLine, titleFrom, type FailureReason } from './generation-texts';
import { entryOf } from './pending-entries';
import { totalSeconds } from './waiting-time';
import './generation-view.css';

// How the progress screen looks.

export interface ScreenOptions {
  recId?: string;
  /**
   * An import has other wording, a reversed subtitle, and no play bar until it has sound.
   */
  kind?: 'rec' | 'import';
  title?: string;
  dur?: number;
  /** Status part of the subtitle. */
  sub?: string;
  /**
   * Names in place of STEPS. Their positions are compared with `step`, which doesn't go beyond 3.
   */
  steps?: readonly string[];
  /** Name and size of an imported file. */
  source?: string;
  /** A line of reassurance above the steps. */
  safe?: string;
  /** A fixed text in place of the countdown. */
  eta?: string;
  /**
   * Runs instead of reprocessing the recording. If it rejects, the button is offered again; if it
   * succeeds, the caller has to move the screen on with step().
   */
  onRetry?: () => unknown;
}

export interface Screen extends ScreenOptions {
  recId: string;
  dur: number;
  /**
   * Read once at the start; later drafts don't change it. A retry hands it back to the queue.
   */
  draft: string;
  tab: 'minutes' | 'transcript';
  step: number;
  note: string;
  /**
   * From 0 to 100, or null while there is no figure and so no bar.
   */
  pct: number | null;
  failure: { reason: FailureReason; text: string } | null;
  retry: 'offered' | 'running' | 'refused';
  /** The minutes are there; the record is being opened. */
  arrived: boolean;
  /** When the service's work began; the countdown runs from there. */
  since: number;
  element: HTMLElement;
  audio: HTMLAudioElement;
  /**
   * Aborted on closing, which takes off the listeners and stops the clock.
   */
  scope: AbortController;
}

interface ScreenActions {
  show(tab: Screen['tab']): void;
  retry(): void;
}

export function progressLayer(of: Screen, { show, retry }: ScreenActions): TemplateResult {
  const tab = (name: string, id: Screen['tab']) => html`<button
    type="button"
    role="tab"
    class=${of.tab === id ? 'on' : ''}
    aria-selected=${of.tab === id}
    @click=${() => show(id)}
  >
    ${name}
  </button>`;
  const status = of.failure ? '' : of.sub || (of.kind === 'import' ? '处理中' : '纪要生成中');
  // Empty parts are dropped so that no separator stands alone. A recording shows its length and
  // then the status, an import the status first.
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
      ${of.tab === 'minutes' ? html`${stepsCard(of, retry)}${comingCards(of)}` : draftCard(of.draft)}
    </div>
    ${playBar(of)}
  `;
}

/**
 * The list stays visible after a failure, with the failed step marked by stepLine; the bar and
 * countdown then give way to the failure text.
 */
function stepsCard(of: Screen, retry: () => void): TemplateResult {
  return html`<section class="card gen-steps">
    ${of.source ? html`<p class="gen-source"><span>来源文件</span><b>${of.source}</b></p>` : nothing}
    <ol>
      ${(of.steps ?? STEPS).map((name, index) => {
        const { state, glyph, text } = stepLine(index, of.step, of.failure !== null, of.note);
        return html`<li class=${state}><i aria-hidden="true">${glyph}</i><span>${name}</span><small>${text}</small></li>`;
      })}
    </ol>
    ${of.failure
      ? failureText(of, of.failure, retry)
      : html`${of.pct === null ? nothing : html`<progress class="gen-bar" max="100" .value=${of.pct} aria-label="处理进度"></progress>`}
          <p class="gen-eta">${of.eta || html`预计还需约 <b>${secondsLeft(of)}</b>s · 可先切「转写」读实时稿，或随时离开——好了会通知你`}</p>`}
  </section>`;
}

/** From the same figures as the recording's row in the lists. */
function secondsLeft({ recId, dur, since }: Screen): number {
  const entry = entryOf(recId);
  // Without a queue entry the total is estimated from the length: 600 seconds of sound give 6 + 48
  // = 54, and an hour would give 294 but is held to 180.
  const total = entry ? totalSeconds(entry.durationSec, entry.etaSec) : Math.min(180, Math.max(5, 6 + 0.08 * dur));
  // With a total of 54, 34 are left after 20 seconds. Work that takes longer stays at 1 rather
  // than reaching zero or going negative.
  return Math.max(1, Math.ceil(total - (Date.now() - since) / 1000));
}

function failureText(of: Screen, { reason, text }: NonNullable<Screen['failure']>, retry: () => void): TemplateResult {
  // No retry button here, since the same sound would be processed again. A text given to fail()
  // isn't shown either.
  if (reason === 'no_valid_audio') {
    return html`<p class="gen-failed" role="status">
      ${of.kind === 'import'
        ? '这个文件里没有识别到足够的说话内容。来源文件不会被修改，可以换一个文件再试。'
        : '这段录音暂时没有识别出足够的说话内容。原音已经保存，可以先回听确认，再决定是否重新录制。'}
    </p>`;
  }
  const label = { offered: '再试一次', running: '正在重试…', refused: '重试' }[of.retry];
  // Disabled while a retry runs, so that a second tap can't start another one.
  return html`<p class="gen-failed" role="status">${text || '这次处理还没有完成，录音和已有内容都已保存。'}</p>
    <button type="button" class="button" ?disabled=${of.retry === 'running'} @click=${retry}>${label}</button>`;
}

/** Where the minutes will stand. An import shows no more than one: its form is not known yet. */
function comingCards({ kind, failure }: Screen): TemplateResult | typeof nothing {
  // After a failure no minutes are on their way, so no placeholders promise them.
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
  // For a recording the bar stays, disabled, until its sound is attached.
  if (kind === 'import' && !hasAudio) return nothing;
  // The duration is NaN until metadata has loaded and can be infinite for a stream; the known
  // length stands in. If that is 0 too, the bar below shows 0 instead of dividing by it.
  const total = Number.isFinite(audio.duration) ? audio.duration : dur;
  // play() rejects when the sound can't be loaded or a pause interrupts it. The button follows the
  // element's own state, so the rejection needs no handling.
  const toggle = () => (audio.paused ? void audio.play().catch(() => undefined) : audio.pause());
  return html`<button type="button" class="gen-play" ?disabled=${!hasAudio} aria-label=${audio.paused ? '播放录音' : '暂停播放'} @click=${toggle}>
    ${icon(audio.paused ? 'play' : 'pause')}
    <progress max="1" .value=${total ? Math.min(1, audio.currentTime / total) : 0} aria-hidden="true"></progress>
    <span>${fmtPosition(audio.currentTime)} / ${fmtPosition(total)}</span>
  </button>`;
}
