import { App, opener, publish, recordings, type Recording } from '../../core';
import { API, send } from '../../net';
import { tellFailure } from '../failure-text';
import { readAgain } from '../read-again';
import { templateOf } from '../says/templates';
import type { TemplateSheetOptions } from './template-sheet';

/** The sheet is fetched when it is first opened. */
export const openTemplateSheet: (options: TemplateSheetOptions) => void = opener(() => import('./template-sheet').then(({ openTemplates }) => openTemplates));

declare global {
  interface Window {
    __odTplSheet: typeof openTemplateSheet;
  }
}

publish({ __odTplSheet: openTemplateSheet });

export function chooseTemplate(record: Recording): void {
  const { id: cur } = templateOf(record);
  openTemplateSheet({ cur, onApply: (template) => template !== cur && void applyTemplate(record.id, template) });
}

async function applyTemplate(id: string, template: string): Promise<void> {
  App._toast('正在按新模板生成…');
  try {
    const reply = await send<Pick<Recording, 'summary' | 'decisions' | 'todos'> & { cached?: boolean }>('POST', API.recordTemplate(id), { template });
    const { cached, summary, decisions, todos } = reply;
    recordings.amend(id, ({ metadata }) => ({ summary, decisions, todos, metadata: { ...metadata, template } }));
    // Its mind map and the ticks of its todos belong to the minutes of before.
    void readAgain(id).catch(() => undefined);
    App._toast(cached === true ? '已切换模板' : '已按新模板生成');
  } catch {
    await tellFailure(id, '模板还没切换，当前模板已保留');
  }
}
