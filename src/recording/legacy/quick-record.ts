/*
 * Keeps a single control drawn that depends on `currentRecording`: a start button without a
 * session, otherwise pause and stop. It is drawn again on `recording-changed`, which is when a new
 * pause state becomes visible.
 */
import { html } from 'lit-html';
import { App, icon, type Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { currentRecording } from '../current';
import './quick-record.css';

/** The recording buttons in the top bar: start, pause and stop from every view. */
export function enter(visit: Visit): void {
  keepDrawn(visit, () => {
    const session = currentRecording();
    if (!session) {
      return html`<button type="button" class="icon-button" id="kx-qrec-badge" aria-label="快速录音"
        @click=${() => App.toggleRecord()}>${icon('microphone')}</button>`;
    }
    // These two buttons have no click handler of their own, unlike the start button; they carry
    // their action in `data-kx-rec-act`, so that attribute must stay.
    return html`<span id="kx-qrec-live" class="on">
      <i class="kx-qrec-dot" aria-hidden="true"></i>
      <button type="button" class="icon-button kx-qrec-pause" data-kx-rec-act="pause" aria-label="暂停或继续录音">
        ${icon(session.recorder.isPaused ? 'play' : 'pause')}
      </button>
      <button type="button" class="icon-button kx-qrec-stop" data-kx-rec-act="done" aria-label="停止录音"><i></i></button>
    </span>`;
  }, 'recording-changed');
}
