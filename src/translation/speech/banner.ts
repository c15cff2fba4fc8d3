import { html, nothing, type TemplateResult } from 'lit-html';
import { friendlyStreamError } from './complaints';

/** What the screen tells people about their connection and their microphone. */
export type Notice =
  | { kind: 'microphone' | 'not-heard' | 'reconnecting' | 'connected' | 'heard' | 'offline' | 'nothing' }
  | { kind: 'complaint'; message: string };

type Shown = [kind: 'rec' | 'warn' | 'info', copy: unknown, action?: string];

function textOf(notice: Notice): Shown | undefined {
  switch (notice.kind) {
    case 'microphone':
      return ['rec', '🎙️ 需要麦克风权限才能对话 · 请在系统设置中允许', '知道了'];
    case 'not-heard':
      return ['warn', html`<b>未识别到这句话</b><small>靠近麦克风后再说一次</small>`, '再说一次'];
    case 'reconnecting':
      return ['info', html`<span class="od-spin"></span> 正在重连 · 已采集音频不会丢失，字幕稍后补齐`];
    case 'offline':
      return ['warn', '网络不可用 · 已暂停并保留已译内容，恢复后自动继续'];
    case 'complaint':
      return ['warn', friendlyStreamError(notice.message), '知道了'];
    default:
      return undefined;
  }
}

/** One line with at most one thing to do, in a place of its own so that no word moves; `quiet` stands there otherwise. */
export function banner(notice: Notice, dismiss: () => void, quiet: TemplateResult): TemplateResult {
  const shown = textOf(notice);
  if (!shown) return quiet;
  const [kind, copy, action] = shown;
  return html`<div class="od-banner ${kind}" role="status"><span class="copy">${copy}</span>${action
      ? html`<button type="button" class="chip" @click=${dismiss}>${action}</button>`
      : nothing}</div>`;
}
