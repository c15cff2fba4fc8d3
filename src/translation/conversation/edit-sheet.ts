/*
 * Takes a new source text for one turn, has it translated again and stores both texts on the turn.
 * What is typed goes into `turn.correction` at once, so it is there again when the sheet is opened
 * anew, until `correct` clears it.
 */
import { html, nothing } from 'lit-html';
import { toast } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { translateText } from '../translate-text';
import type { Turn } from './turn';

/** Lets the user correct the recognised text. The sheet closes once the correction is translated. */
export function correctTurn(turn: Turn, changed: () => void): void {
  const sheet = openSheet({ title: '编辑原文重译', sub: '识别不准可改字 · 仅最新一条' }, nothing);
  const paint = (busy = false) =>
    sheet.update(html`<div class="od-acts">
      <textarea id="od-edit-src" class="field" rows="4" aria-label="原文" ?readonly=${busy}
        .value=${turn.correction || turn.text.src} @input=${({ target }: InputEvent) => (turn.correction = (target as HTMLTextAreaElement).value)}></textarea>
      <button type="button" class="button primary wide" ?disabled=${busy} @click=${retranslate}>${busy ? '重译中…' : '重新翻译'}</button>
    </div>`);

  async function retranslate(): Promise<void> {
    const text = sheet.element.querySelector('textarea')!.value.trim();
    if (!text) return toast('原文不能为空');
    // A read-only field and a disabled button keep a second translation from starting meanwhile.
    paint(true);
    try {
      turn.correct(text, await translateText(text, turn.languages.from, turn.languages.to, { signal: sheet.signal }));
      sheet.close();
      changed();
      toast('已更新译文');
    } catch {
      // With the sheet's signal aborted there is nothing left to paint or report; the typed text
      // stays in `turn.correction`.
      if (sheet.signal.aborted) return;
      paint();
      toast('重译失败，请重试');
    }
  }
  paint();
}
