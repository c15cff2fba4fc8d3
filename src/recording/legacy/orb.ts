import { html } from 'lit-html';
import type { Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { currentRecording } from '../current';
import './orb.css';

/** Animated rings that show whether the recording is paused, and a line on where the sound is stored. */
export function enter(visit: Visit): void {
  keepDrawn(visit, () => {
    const isPaused = currentRecording()?.recorder.isPaused ?? false;
    return html`<div class="kx-orb ${isPaused ? 'paused' : ''}" aria-hidden="true"><i></i><i></i><i></i></div>
      <p class="kx-orb-status">${isPaused ? '已暂停' : 'AI 正在听'}</p>
      <p id="kxPrivacyFoot">音频和转写存储在你的私有云 · 不外发</p>`;
  }, 'recording-changed');
}
