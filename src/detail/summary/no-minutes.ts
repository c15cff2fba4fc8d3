/*
 * Draws what stands in place of minutes that a recording doesn't have. The reason selects the
 * texts from one table and decides what follows them: progress steps while the minutes are
 * pending, otherwise buttons to listen, record anew or try again.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, iconInText, navigateTo, type Recording } from '../../core';
import { remake, remaking } from '../actions/remake';
import { player, playOr } from '../player';
import { stepList } from '../progress/steps';
import { hasAudio, type NoMinutes } from '../content/minutes';

/**
 * The type demands an entry for each reason, so a new one doesn't compile without its texts.
 * Without `kept` the line with the check mark is left out.
 */
const TEXTS: { [reason in NoMinutes]: { title: string; text: string; kept?: string } } = {
  pending: { title: '纪要正在生成', text: '录音已经安全上传，转写和摘要完成后会自动刷新。' },
  'no-audio': { title: '未识别到语音', text: '原音已保存，可先回听再决定是否重录', kept: '原音已保留，可以正常回听' },
  'no-transcript': { title: '没有可整理的内容', text: '原音已保存，确认有清晰语音后可重试转写', kept: '原音已保存，不会生成空白纪要' },
  'not-made': { title: '这次纪要还没生成', text: '文字内容已保存，可先查看或稍后重试', kept: '原音和已有内容均已保存' },
};

/** Replaces missing minutes: the reason, the data that are safe, and the next action. */
export function noMinutesView(record: Recording, reason: NoMinutes): TemplateResult {
  const { title, text, kept } = TEXTS[reason];
  return html`<section class="card kx-zdt-c z-none">
    <h2>${icon('spark')}${title}</h2>
    <p>${text}</p>
    ${kept ? html`<p class="z-kept">${iconInText('check')} ${kept}</p>` : nothing}
    ${reason === 'pending'
      ? stepList({ step: 2 })
      : html`<div class="z-acts">${controls(record, reason)}</div>`}
  </section>`;
}

/**
 * 'pending' doesn't get here, because the caller shows the steps instead. What falls through to
 * the end is 'not-made', which repeats the minutes alone and not the transcription.
 */
function controls(record: Recording, reason: NoMinutes): TemplateResult {
  // Without audio there is no listening button, and the other button stands alone.
  const listen = (label: string) =>
    hasAudio(record)
      ? html`<button type="button" class="button" data-zdt="replay" @click=${() => replay(record)}>${icon('play')}${label}</button>`
      : nothing;
  if (reason === 'no-audio') {
    // This name hides the parameter inside the block only. `listen` was defined outside it and
    // still refers to the recording.
    const record = () => navigateTo('rec');
    return html`${listen('试听')}<button type="button" class="button primary" data-zdt="newrec" @click=${record}>新建录音</button>`;
  }
  return reason === 'no-transcript' ? html`${listen('回听')}${remakeButton(record, 'everything')}` : remakeButton(record, 'minutes');
}

function remakeButton(record: Recording, what: 'minutes' | 'everything'): TemplateResult {
  // Read at drawing time: a recording in `remaking` gets a disabled button, whichever of the two
  // actions is running.
  const isBusy = remaking.has(record.id);
  const label = what === 'everything' ? '重试转写' : '重试生成';
  return html`<button
    type="button"
    class="button primary"
    data-zdt="reprocess"
    data-mode=${what === 'everything' ? 'full' : 'summary'}
    ?disabled=${isBusy}
    @click=${() => remake(record, what)}
  >
    ${isBusy ? `正在${label}…` : label}
  </button>`;
}

function replay(record: Recording): void {
  // The position is set first, so that playback starts at the beginning and not where the player
  // last stood.
  player.seek(record, 0);
  void playOr(record, '原音暂时不能播放，文字内容不受影响');
}
