import { html } from 'lit-html';
import { $, App, hasMinutes, openSheet, recordings, reprocess, type Recording } from '../../core';
import { API, send } from '../../net';
import { newWords } from '../says/new-words';
import { isShown } from '../shown';
import { offerWords } from './offer-words';

/** What stood in the field when it was closed, by recording and the text that it corrects: a stray tap beside the sheet costs no words. */
const unsaved = new Map<string, string>();

/** Corrects the words of a recording as plain text; its minutes are then made again from them. */
export function editTranscript(record: Recording): void {
  const before = record.transcript ?? '';
  const key = `${record.id} ${before}`;
  const field = () => $<HTMLTextAreaElement>('#kx-tx-edit', sheet.element)!;
  const cancel = () => {
    field().value = before;
    sheet.close();
  };
  const sheet = openSheet(
    { title: '编辑转写 · 改完会重新生成纪要', name: 'edit-transcript', onClose: () => unsaved.set(key, field().value) },
    html`<p class="sheet-note">改完保存后会自动重新生成纪要：重新抽取决策 / 待办 / 人物 / 话题。</p>
      <textarea id="kx-tx-edit" class="field kx-edit-area" aria-label="编辑转写" .value=${unsaved.get(key) ?? before}></textarea>
      <div class="sheet-buttons">
        <button type="button" id="kx-tx-cancel" class="button" @click=${cancel}>取消</button>
        <button type="button" id="kx-tx-save" class="button primary" @click=${save}>保存</button>
      </div>`,
  );

  async function save(event: Event): Promise<void> {
    const button = event.currentTarget as HTMLButtonElement;
    const { value } = field();
    button.disabled = true;
    try {
      await send('PATCH', API.record(record.id), { transcript: value });
      // Whatever becomes of the minutes, the next correction starts from these words.
      recordings.amend(record.id, () => ({ transcript: value }));
      App._toast('转写已保存 · 正在重新生成纪要…');
      if (!hasMinutes(await reprocess(record.id, 'minutes'))) throw new Error('no minutes');
    } catch {
      App._toast('保存失败');
      return;
    } finally {
      button.disabled = false;
    }
    App._toast('纪要已重新生成');
    sheet.close();
    if (isShown(record.id)) await App.setActive(record.id);
    const words = newWords(before, value);
    if (words.length) offerWords(words);
  }
}
