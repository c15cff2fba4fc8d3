import { html, nothing } from 'lit-html';
import { App, icon, openSheet, type IconName, type Recording } from '../../core';
import { remake } from './remake';

declare global {
  interface Window {
    /** Reports content to the service; absent until its feature has loaded. */
    __kxReportSheet?: (options: { ref_id?: string; title?: string; scene?: string }) => unknown;
  }
}

/** What can be done with a recording beyond reading it. The rows act on the record that was shown at the tap. */
export function openMoreSheet(record: Recording): void {
  const row = (action: string, name: IconName, label: string, run: () => unknown) => html`<button
    type="button"
    class="kx-zmore-row ${action === 'delete' ? 'danger' : ''}"
    data-zmore=${action}
    @click=${() => {
      sheet.close();
      void run();
    }}
  >
    ${icon(name)}${label}
  </button>`;
  const sheet = openSheet(
    { title: '更多', name: 'zmore' },
    html`
      ${row('edittx', 'edit', '编辑转写', () => App._editTranscript(record))}
      ${row('reprocess', 'retry', '重试生成', () => {
        App._toast('正在重试生成…');
        return remake(record, 'minutes', '这次没有整理出纪要，转写和原音都还在');
      })}
      ${window.__kxReportSheet
        ? row('report', 'flag', '举报内容', () => window.__kxReportSheet?.({ ref_id: record.id, title: record.title, scene: 'record' }))
        : nothing}
      ${row('delete', 'trash', '删除录音', () => App.deleteRecord(record))}
      <button type="button" class="kx-zmore-row kx-zmore-cancel" data-zmore="cancel" @click=${() => sheet.close()}>取消</button>
    `,
  );
}
