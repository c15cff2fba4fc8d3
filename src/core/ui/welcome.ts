/*
 * Shows the introduction in a sheet, with one row for each entry of `AREAS` and a button that
 * closes it. It doesn't look up whether the user has seen it before: that is up to the caller.
 */
import { html } from 'lit-html';
import { saveItem } from '../../net';
import { icon, type IconName } from './icons';
import { closeSheet, showSheet } from './sheet';
import './guide.css';

const AREAS: [IconName, name: string, does: string][] = [
  ['microphone', '录音', '录音实时转写，纪要与待办自动生成'],
  ['globe', '翻译', '对话 · 听译 · 文本，对话全程留痕、自动生成双语纪要'],
  ['spark', 'AI 助手', '智能问答答案可溯源，把录音变成行动'],
  ['map', '记忆', '多次录音自动沉淀人物关系与偏好，智能洞察随时回看'],
];

/** Introduces the app once. Closing the sheet in any way counts as seen. */
export function showWelcome(): void {
  showSheet(
    html`<p class="guide-slogan">专心谈话，其余交给我们。</p>
      <ul class="guide-areas">
        ${AREAS.map(
          ([picture, name, does]) => html`<li>
            <span class="sheet-icon">${icon(picture)}</span><strong>${name}</strong><span>${does}</span>
          </li>`,
        )}
      </ul>
      <div class="sheet-buttons"><button type="button" class="button primary" id="kx-onboard-ok" @click=${closeSheet}>开始使用</button></div>`,
    '欢迎使用 Odalen Halvane',
  );
  // Stored right after opening instead of on closing, so that leaving the page with the sheet
  // still open counts as seen too.
  saveItem('kx_onboarded', '1');
}
