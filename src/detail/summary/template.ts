import { hasMinutes, opener, publish, recordings, toast, type Recording } from '../../core';
import { API, send, userSignal } from '../../net';
import { tellFailure } from '../failure-text';
import { templateOf } from '../content/templates';
import type { TemplateSheetOptions } from './template-sheet';

/** The sheet is fetched when it is first opened. */
export const openTemplateSheet: (options: TemplateSheetOptions) => void = opener(() =>
  import('./template-sheet').then(({ openTemplates }) => openTemplates),
);

declare global {
  interface Window {
    __odTplSheet: typeof openTemplateSheet;
  }
}

publish({ __odTplSheet: openTemplateSheet });

/** The last chosen template of each recording whose minutes are being rewritten. */
const wanted = new Map<string, string>();

export function chooseTemplate(record: Recording): void {
  const cur = wanted.get(record.id) ?? templateOf(record).id;
  openTemplateSheet({ cur, onApply: (template) => template !== cur && void applyTemplate(record.id, template) });
}

/** The reply comes after the minutes have been rewritten. */
const WRITING_MS = 60_000;

/** Sends choices one after another, so that the last one wins. */
async function applyTemplate(id: string, template: string): Promise<void> {
  toast('正在按新模板生成…');
  const isWriting = wanted.has(id);
  wanted.set(id, template);
  if (isWriting) return;
  const signal = userSignal();
  for (let written = ''; written !== wanted.get(id) && !signal.aborted; ) {
    written = wanted.get(id)!;
    await writeAnew(id, written);
  }
  wanted.delete(id);
}

async function writeAnew(id: string, template: string): Promise<void> {
  let isCached = false;
  try {
    const reply = await send<Recording & { cached?: boolean }>('POST', API.recordTemplate(id), { template }, { timeoutMs: WRITING_MS });
    if (!hasMinutes(reply)) throw new Error('no minutes');
    const { cached, summary, decisions, todos } = reply;
    isCached = cached === true;
    recordings.amend(id, ({ metadata }) => ({ summary, decisions, todos, metadata: { ...metadata, template, todo_status: undefined } }));
    // The mind map belonged to the previous minutes.
    void recordings.read(id).catch(() => undefined);
  } catch {
    // The service may have switched the template although its reply was lost or empty.
    const now = await recordings.read(id).catch(() => undefined);
    if (wanted.get(id) !== template) return;
    if (now?.metadata?.template !== template) return tellFailure(id, '模板还没切换，当前模板已保留');
  }
  if (wanted.get(id) === template) toast(isCached ? '已切换模板' : '已按新模板生成');
}
