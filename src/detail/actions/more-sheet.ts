/*
 * Builds sheets of actions from rows of data, and fills one with the further actions for a
 * recording. A tap closes the sheet and then calls the row's function, so an action that opens a
 * sheet of its own doesn't open it on top of this one. Loading this module also publishes
 * `openReport` on `window`, while the report sheet itself is imported on demand.
 */
import { html } from 'lit-html';
import '../../core/ui/action-row.css';
import { App, icon, opener, publish, toast, type IconName, type Recording } from '../../core';
import { openSheet, type SheetHead } from '../../core/ui/sheet';
import type { ReportOptions } from '../report/report-sheet';
import { remake } from './remake';

/** The sheet is fetched when it is first opened. */
export const openReport = opener<[options?: ReportOptions]>(() =>
  import('../report/report-sheet').then(({ openReportSheet }) => openReportSheet),
);

declare global {
  interface Window {
    __kxReportSheet: typeof openReport;
  }
}

publish({ __kxReportSheet: openReport });

/**
 * `action` ends up in `data-zmore`, and the value `delete` also gives the row its `danger` look.
 * What `run` returns is ignored, so an action has to report its own failures.
 */
export type ActionRow = [action: string, icon: IconName, label: string, run: () => unknown];

/** A sheet of actions; it closes before the chosen one runs. */
export function openActions(head: SheetHead, rows: ActionRow[]): void {
  // `name` comes after the spread, so it replaces a name given in `head`.
  const sheet = openSheet(
    { ...head, name: 'zmore' },
    html`${rows.map(([action, name, label, run]) => html`<button
        type="button"
        class="action-row kx-zmore-row ${action === 'delete' ? 'danger' : ''}"
        data-zmore=${action}
        @click=${() => {
          sheet.close();
          void run();
        }}
      >
        ${icon(name)}${label}
      </button>`)}
      <button type="button" class="action-row kx-zmore-row kx-zmore-cancel" data-zmore="cancel" @click=${() => sheet.close()}>取消</button>`,
  );
}

/** Further actions for a recording. They act on the record that was shown at the tap. */
export function openMoreSheet(record: Recording): void {
  // The operations are looked up on `App` at the tap, not when the sheet opens.
  openActions({ title: '更多' }, [
    ['edittx', 'edit', '编辑转写', () => App._editTranscript(record)],
    ['reprocess', 'retry', '重试生成', () => {
      // Shown before the work starts, because the sheet has closed already and nothing else here
      // would answer the tap.
      toast('正在重试生成…');
      return remake(record, 'minutes', '这次没有整理出纪要，转写和原音都还在');
    }],
    ['report', 'flag', '举报内容', () => openReport({ ref_id: record.id, title: record.title, scene: 'record' })],
    ['delete', 'trash', '删除录音', () => App.deleteRecord(record)],
  ]);
}
