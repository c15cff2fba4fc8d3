import { html, type TemplateResult } from 'lit-html';
import { $, activeView, latest, toast, withLoaderBar } from '../../core';
import { openSheet, type Sheet } from '../../core/ui/sheet';
import { markdown } from '../../core/markdown';
import { withChangesElsewhere } from '../../core/text/ask-which-correction';
import { takenUp } from '../../core/text/merge-corrections';
import { typed } from '../../core/ui/typed';
import { API, read, send, ServiceError, whenUserLeaves } from '../../net';
import './document-sheet.css';

const opening = latest();

whenUserLeaves(() => opening.begin());

/** An edited text that hasn't been saved: neither a tap beside the sheet nor a killed page loses it. */
const editOf = (path: string) => `document:${path}`;
/** What the document said when it was edited: the service may write it anew before the edit is saved. */
const editedOf = (path: string) => `document-before:${path}`;

const nameOf = (path: string) => path.split('/').at(-1) ?? path;

const isText = (path: string) => /\.(md|txt)$/i.test(path);

export async function readDocument(path: string): Promise<string> {
  const { content } = await read<{ content?: string }>(API.artifactRead(path));
  if (typeof content !== 'string') throw new Error('no content');
  return content;
}

/** Shows a document that the assistant wrote. A draft can be edited; `saved` runs once the service has the new text. */
export async function openDocument(path: string, kind = '', saved?: () => unknown): Promise<void> {
  const isNewest = opening.begin();
  const from = activeView();
  let content: string;
  try {
    content = await withLoaderBar('正在打开文档', readDocument(path));
  } catch (error) {
    toast(error instanceof ServiceError && error.isRefusal ? '打开失败' : '加载失败');
    return;
  }
  // A second tap has asked again, or the user has gone on.
  if (!isNewest() || activeView() !== from) return;
  const isDraft = kind.startsWith('draft');
  const sheet: Sheet = openSheet(
    { title: nameOf(path), sub: `${path} · ${content.length} 字符`, icon: isDraft ? 'edit' : 'document', name: 'document-sheet' },
    isDraft ? editor(path, content, () => sheet, saved) : reader(path, content),
  );
}

function reader(path: string, content: string): TemplateResult {
  if (!content.trim()) return html`<p class="state">（正文为空）</p>`;
  return isText(path) ? markdown(content) : html`<pre>${content}</pre>`;
}

function editor(path: string, content: string, sheet: () => Sheet, saved?: () => unknown): TemplateResult {
  const corrected = typed.text(editedOf(path), content);
  const { text: first, corrects } = takenUp({ text: typed.text(editOf(path), corrected), corrects: corrected }, content);
  const keep = ({ target }: Event) => {
    typed.set(editedOf(path), corrects);
    typed.set(editOf(path), (target as HTMLTextAreaElement).value);
  };
  const forget = () => typed.forget(editOf(path), editedOf(path));
  const save = async () => {
    const { value } = $<HTMLTextAreaElement>('textarea', sheet().element)!;
    // Not the sheet itself: that can be reached again once the question above it is answered.
    const body = $('.sheet-body', sheet().element)!;
    body.inert = true;
    try {
      // The service may have written it anew while it was being edited.
      const text = await withChangesElsewhere({ text: value, corrects }, await readDocument(path));
      if (text === undefined) {
        body.inert = false;
        return;
      }
      const { size = text.length } = await send<{ size?: number }>('PUT', API.artifactWrite(path), { content: text });
      // Closed and opened again meanwhile, the sheet may have taken further words.
      if (typed.text(editOf(path), value) === value) forget();
      toast(`保存成功 · ${size} 字符`);
      sheet().close();
      saved?.();
    } catch {
      body.inert = false;
      toast('保存失败');
    }
  };
  const cancel = () => {
    forget();
    sheet().close();
  };
  return html`<textarea class="field" aria-label="正文" .value=${first} @input=${keep}></textarea>
    <div class="sheet-buttons">
      <button type="button" class="button" @click=${cancel}>取消</button>
      <button type="button" class="button primary" @click=${save}>保存</button>
    </div>`;
}
