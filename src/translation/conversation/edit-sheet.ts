import { html } from 'lit-html';
import { openSheet, toast } from '../../core';
import { translateText } from '../translate-text';
import type { Turn } from './turn';

/** Lets the user correct what was recognised; the translation follows. */
export function correctTurn(turn: Turn, changed: () => void): void {
  const sheet = openSheet(
    { title: '编辑原文重译', sub: '识别不准可改字 · 仅最新一条' },
    html`<div class="od-acts">
      <textarea id="od-edit-src" class="field" rows="4" aria-label="原文" .value=${turn.text.src}></textarea>
      <button type="button" class="button primary wide" @click=${() => void retranslate()}>重新翻译</button>
    </div>`,
  );

  async function retranslate(): Promise<void> {
    const text = sheet.element.querySelector('textarea')!.value.trim();
    if (!text) return toast('原文不能为空');
    sheet.close();
    toast('重译中…');
    try {
      turn.correct(text, await translateText(text, turn.languages.from, turn.languages.to));
      changed();
      toast('已更新译文');
    } catch {
      toast('重译失败，请重试');
    }
  }
}
