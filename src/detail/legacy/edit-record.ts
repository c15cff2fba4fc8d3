/*
 * Lets the user edit the title, summary and lists of a recording in a sheet. On saving, the fields
 * the user changed are combined with the service's current data and sent together; then the list
 * and the recording are loaded again.
 */
import { html } from 'lit-html';
import { $, App, recordings, toast, type Recording } from '../../core';
import { readWhole } from '../../core/service-data/read-whole';
import { openSheet } from '../../core/ui/sheet';
import { API, send } from '../../net';

const LISTS = [['tags', '标签（逗号分隔）'], ['people', '参会人（逗号分隔）'], ['topics', '话题（逗号分隔）']] as const;

/**
 * Accepts both comma forms and drops empty pieces: 'a， b,,c' gives a, b and c. Undefined stays
 * undefined, while an emptied field gives an empty list.
 */
const splitList = (text?: string) => text?.split(/[,，]/).map((piece) => piece.trim()).filter(Boolean);

export function editRecord(record: Recording): void {
  const { id, title, summary } = record;
  const sheet = openSheet(
    { title: '编辑录音', name: 'edit-record' },
    html`<form class="sheet-form" @submit=${save}>
      <label>标题<input class="field" name="title" maxlength="80" .defaultValue=${title ?? ''} /></label>
      <label>摘要<textarea class="field" name="summary" rows="3" .defaultValue=${summary ?? ''}></textarea></label>
      ${LISTS.map(([name, label]) => html`<label>
        ${label}<input class="field" name=${name} .defaultValue=${record[name]?.join(',') ?? ''} />
      </label>`)}
      <div class="sheet-buttons">
        <button type="button" class="button" @click=${() => sheet.close()}>取消</button>
        <button class="button primary">保存</button>
      </div>
    </form>`,
  );

  /** The text of a field; undefined if the user hasn't changed it. */
  const changed = (name: string) => {
    // The template sets `defaultValue`, which `value` follows until the user types. Comparing them
    // shows what was edited.
    const { value, defaultValue } = $<HTMLInputElement>(`[name="${name}"]`, sheet.element)!;
    return value === defaultValue ? undefined : value.trim();
  };

  let isSaving = false;

  async function save(event: Event): Promise<void> {
    event.preventDefault();
    // A second submit while the first is under way would send the changes twice.
    if (isSaving) return;
    isSaving = true;
    try {
      // Unchanged fields keep the service's data: the minutes may have been written anew since.
      const now = await readWhole<Recording>(API.record(id), { title, summary });
      // Only an untouched field falls back to the service's list. One the user has emptied gives
      // [], which `??` keeps, so the list is cleared.
      const lists = LISTS.map(([name]) => [name, splitList(changed(name)) ?? now[name] ?? []]);
      await send('PATCH', API.record(id), {
        title: changed('title') ?? now.title ?? '',
        summary: changed('summary') ?? now.summary ?? '',
        ...Object.fromEntries(lists) as Partial<Recording>,
      });
    } catch {
      // The sheet stays open with the user's input, and saving can be tried again.
      isSaving = false;
      toast('保存失败');
      return;
    }
    toast('已保存');
    sheet.close();
    // The changes are stored by now, so a list that fails to load must not keep the recording from
    // being refreshed.
    await App.loadList().catch(() => undefined);
    await recordings.refresh(id);
  }
}
