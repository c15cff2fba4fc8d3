import { html, type TemplateResult } from 'lit-html';
import { $, latest, toast, withLoaderBar } from '../../core';
import { noteScreen } from '../../core/ui/overlay';
import { openSheet, type Sheet } from '../../core/ui/sheet';
import { markdown } from '../../core/markdown';
import { withChangesElsewhere } from '../../core/text/ask-which-correction';
import { takenUp } from '../../core/text/merge-corrections';
import { typed } from '../../core/ui/typed';
import { API, read, send, ServiceError } from '../../net';
import './document-sheet.css';

const opening = latest();

/** The name under which an edited text is kept until it is saved. */
const editKey = (path: string) => `document:${path}`;
/** The name of the text that was edited: the assistant may rewrite the document before the edit is saved. */
const originalKey = (path: string) => `document-before:${path}`;

const nameOf = (path: string) => path.split('/').at(-1) ?? path;

export const isText = (path: string) => /\.(md|txt)$/i.test(path);

export async function readDocument(path: string): Promise<string> {
  const { content } = await read<{ content?: string }>(API.artifactRead(path));
  if (typeof content !== 'string') throw new Error('no content');
  return content;
}

/** Shows a document of the assistant. A draft can be edited; `saved` runs after it has been saved. */
export async function openDocument(path: string, kind = '', saved?: () => unknown): Promise<void> {
  const isNewest = opening.begin();
  const isSameScreen = noteScreen();
  let content: string;
  try {
    content = await withLoaderBar('正在打开文档', readDocument(path));
  } catch (error) {
    toast(error instanceof ServiceError && error.isRefusal ? '打开失败' : '加载失败');
    return;
  }
  if (!isNewest() || !isSameScreen()) return;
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
  const original = typed.text(originalKey(path), content);
  const { text, corrects } = takenUp({ text: typed.text(editKey(path), original), corrects: original }, content);
  const keep = ({ target }: Event) => {
    typed.set(originalKey(path), corrects);
    typed.set(editKey(path), (target as HTMLTextAreaElement).value);
  };
  const forget = () => typed.forget(editKey(path), originalKey(path));
  const save = async () => {
    const { value } = $<HTMLTextAreaElement>('textarea', sheet().element)!;
    // Only the body is made inert: a question that opens above the sheet resets `inert` of the sheet itself.
    const body = $('.sheet-body', sheet().element)!;
    Object.assign(body, { inert: true, ariaBusy: 'true' });
    try {
      // The assistant may have rewritten the document during the edit.
      const merged = await withChangesElsewhere({ text: value, corrects }, await readDocument(path), nameOf(path));
      if (merged === undefined) return;
      const { size = merged.length } = await send<{ size?: number }>('PUT', API.artifactWrite(path), { content: merged });
      // The sheet may have been closed and opened again, and its text edited further.
      if (typed.text(editKey(path), value) === value) forget();
      toast(`保存成功 · ${size} 字符`);
      sheet().close();
      saved?.();
    } catch {
      toast('保存失败');
    } finally {
      Object.assign(body, { inert: false, ariaBusy: 'false' });
    }
  };
  const cancel = () => {
    forget();
    sheet().close();
  };
  return html`<textarea class="field" aria-label="正文" .value=${text} @input=${keep}></textarea>
    <div class="sheet-buttons">
      <button type="button" class="button" @click=${cancel}>取消</button>
      <button type="button" class="button primary" @click=${save}>保存</button>
    </div>`;
}
