import { App, recordings, type Recording } from '../../core';
import { API, send } from '../../net';
import { templateOf } from '../says/minutes';

declare global {
  interface Window {
    /** The picker of summary templates; absent until its feature has loaded. */
    __odTplSheet?: (options: { cur?: string; sub?: string; onApply?: (template: string, setDefault: boolean) => void }) => void;
  }
}

export function chooseTemplate(record: Recording): void {
  const { id: current } = templateOf(record);
  window.__odTplSheet?.({
    cur: current,
    sub: '决定本条录音的纪要分段结构 · 切换时重新生成一次，此后即时切换',
    onApply: (template) => template !== current && void applyTemplate(record.id, template),
  });
}

async function applyTemplate(id: string, template: string): Promise<void> {
  App._toast('正在按新模板生成…');
  try {
    const reply = await send<Pick<Recording, 'summary' | 'decisions' | 'todos'> & { cached?: boolean }>('POST', API.recordTemplate(id), { template });
    const { cached, summary, decisions, todos } = reply;
    recordings.amend(id, ({ metadata }) => ({ summary, decisions, todos, metadata: { ...metadata, template } }));
    App._toast(cached === true ? '已切换模板' : '已按新模板生成');
  } catch {
    App._toast('模板还没切换，当前模板已保留');
  }
}
