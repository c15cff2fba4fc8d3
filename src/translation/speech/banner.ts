import { html, nothing, type TemplateResult } from 'lit-html';
import { told } from '../../core/ui/told';
import { friendlyStreamError } from './complaints';

/** The faults of a talk. The first one in this order is shown. */
export interface Troubles {
  /** The microphone can't be opened. */
  hasNoMicrophone?: boolean;
  /** The error message of the translation service. */
  complaint?: string;
  line?: 'reconnecting' | 'offline';
  /** The last speech gave no text. */
  isNotUnderstood?: boolean;
}

type Shown = [kind: 'rec' | 'warn' | 'info', copy: unknown, action?: string];

function mostUrgent({ hasNoMicrophone, complaint, line, isNotUnderstood }: Troubles): Shown | undefined {
  if (hasNoMicrophone) return ['rec', html`🎙️ ${told('需要麦克风权限才能对话 · 请在系统设置中允许')}`, '知道了'];
  if (complaint !== undefined) return ['warn', told(friendlyStreamError(complaint)), '知道了'];
  if (line === 'offline') return ['warn', told('网络不可用 · 已暂停并保留已译内容，恢复后自动继续')];
  if (line) return ['info', html`<span class="od-spin"></span> ${told('正在重连 · 已采集音频不会丢失，字幕稍后补齐')}`];
  if (isNotUnderstood) return ['warn', html`<b>${told('未识别到这句话')}</b><small>靠近麦克风后再说一次</small>`, '再说一次'];
  return undefined;
}

/** The most urgent fault with at most one action; `quiet` without a fault. */
export function banner(troubles: Troubles, dismiss: () => void, quiet: TemplateResult): TemplateResult {
  const shown = mostUrgent(troubles);
  if (!shown) return quiet;
  const [kind, copy, action] = shown;
  return html`<div class="od-banner ${kind}"><span class="copy">${copy}</span>${action
      ? html`<button type="button" class="chip" @click=${dismiss}>${action}</button>`
      : nothing}</div>`;
}
