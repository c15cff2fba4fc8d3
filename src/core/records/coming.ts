import { html, type TemplateResult } from 'lit-html';
import { App } from '../app';
import { icon } from '../ui/icons';
import { isOpening } from './open-record';
import './coming.css';

/** Shown by screens of one recording without it: loading, failed to load, or `none` when no recording is open. */
export function comingRecord(none: string): TemplateResult {
  const { activeId } = App;
  if (isOpening()) {
    return html`<div class="record-coming" role="progressbar" aria-label="正在打开录音">
      <div class="skeleton"></div>
      <div class="skeleton"></div>
    </div>`;
  }
  if (!activeId) return html`<div class="state">${icon('microphone')}<strong>${none}</strong></div>`;
  return html`<div class="state">${icon('warning')}<strong>这条录音没能打开</strong><span>请检查网络后再试。</span>
    <button type="button" class="button primary" @click=${() => void App.setActive(activeId)}>重试</button></div>`;
}
