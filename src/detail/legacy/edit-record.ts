import { html } from 'lit-html';
import { $, App, recordings, toast, type Recording } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { API, send } from '../../net';
import { textOf } from '../content/minutes';

const LISTS = [['tags', '标签（逗号分隔）'], ['people', '参会人（逗号分隔）'], ['topics', '话题（逗号分隔）']] as const;

const splitList = (text: string) => text.split(/[,，]/).map((piece) => piece.trim()).filter(Boolean);

export function editRecord(record: Recording): void {
  const sheet = openSheet(
    { title: '编辑录音', name: 'edit-record' },
    html`<form class="sheet-form" @submit=${save}>
      <label>标题<input class="field" name="title" maxlength="80" .value=${record.title ?? ''} /></label>
      <label>摘要<textarea class="field" name="summary" rows="3" .value=${record.summary ?? ''}></textarea></label>
      ${LISTS.map(([name, label]) => html`<label>
        ${label}<input class="field" name=${name} .value=${(record[name] ?? []).map(textOf).join(',')} />
      </label>`)}
      <div class="sheet-buttons">
        <button type="button" class="button" @click=${() => sheet.close()}>取消</button>
        <button class="button primary">保存</button>
      </div>
    </form>`,
  );

  let isSaving = false;

  async function save(event: Event): Promise<void> {
    event.preventDefault();
    if (isSaving) return;
    isSaving = true;
    const form = new FormData($<HTMLFormElement>('form', sheet.element)!);
    const text = (name: string) => String(form.get(name) ?? '').trim();
    const lists = Object.fromEntries(LISTS.map(([name]) => [name, splitList(text(name))]));
    try {
      await send('PATCH', API.record(record.id), { title: text('title'), summary: text('summary'), ...lists });
    } catch {
      isSaving = false;
      toast('保存失败');
      return;
    }
    toast('已保存');
    sheet.close();
    await App.loadList().catch(() => undefined);
    await recordings.refresh(record.id);
  }
}
