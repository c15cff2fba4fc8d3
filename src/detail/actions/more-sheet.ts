import { html } from 'lit-html';
import { App, icon, openSheet, type IconName, publish, type Recording } from '../../core';
import type { ReportOptions } from '../report/report-sheet';
import { remake } from './remake';

/** The sheet is fetched when it is first opened. */
export async function openReport(options: ReportOptions = {}): Promise<void> {
  (await import('../report/report-sheet')).openReportSheet(options);
}

declare global {
  interface Window {
    __kxReportSheet: typeof openReport;
  }
}

publish({ __kxReportSheet: openReport });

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
      ${row('report', 'flag', '举报内容', () => openReport({ ref_id: record.id, title: record.title, scene: 'record' }))}
      ${row('delete', 'trash', '删除录音', () => App.deleteRecord(record))}
      <button type="button" class="kx-zmore-row kx-zmore-cancel" data-zmore="cancel" @click=${() => sheet.close()}>取消</button>
    `,
  );
}
