/*
 * Shows a sheet in which the user picks a format and a range and starts an export. The list of
 * recordings is read first; then the sheet offers the choices, or says that there is nothing to
 * export or that reading failed. The choices and the progress live in the closure of `offer`, and
 * each change draws the whole sheet again. The files themselves are made by `exportData`, which
 * reports its progress through `say` and may outlive the sheet.
 */
import { html, nothing } from 'lit-html';
import { icon, LAYER, parseTime, toast } from '../../core';
import { openSheet, type Sheet } from '../../core/ui/sheet';
import { dotted } from '../../core/text/facts';
import { segments } from '../../core/ui/segments';
import { awaited } from '../../core/ui/state';
import { told } from '../../core/ui/told';
import { factsOf } from '../../library';
import type { ServiceError } from '../../net';
import './export-sheet.css';
import { exportData, type Format } from './files';
import { allRecordings, type ListedRecording } from './read-all';

type Range = 'all' | 'week' | 'single';

const FORMATS: [Format, string][] = [
  ['md', 'Markdown'],
  ['json', 'JSON'],
];
const RANGES: [Range, string][] = [
  ['all', '全部'],
  ['week', '近 7 天'],
  ['single', '单条录音'],
];
const START = '开始导出';
const WEEK_MS = 7 * 86_400_000;

let open: Sheet | undefined;

/** Exports the user's data as files. */
export function openDataExport(): void {
  // One sheet at a time; `onClose` clears the variable, so that the next call can open a new one.
  if (open) return;
  const sheet = openSheet(
    { title: '数据导出', icon: 'upload', name: 'data-export', layer: LAYER.abovePages, onClose: () => (open = undefined) },
    awaited('正在读取可导出内容…'),
  );
  open = sheet;
  allRecordings().then(
    (records) => (records.length ? offer(sheet, records) : sheet.update(nothingYet)),
    () => sheet.update(unreadable),
  );
}

const nothingYet = html`<div class="state">${icon('upload')}<strong>还没有可导出的录音</strong><span>完成录音或导入录音后，可在这里导出纪要和数据。</span></div>`;
const unreadable = html`<div class="state">${icon('warning')}<strong>暂时无法读取导出内容</strong><span>请检查网络后关闭页面重试。</span></div>`;

/**
 * Needs at least one recording, because the first one is preselected. The caller checks that.
 */
function offer(sheet: Sheet, records: ListedRecording[]): void {
  let format: Format = 'md';
  let range: Range = 'all';
  let single = records[0]!.id;
  let busy = false;
  let label = START;
  let status: { text: string; tone?: 'good' | 'bad' } = { text: '' };

  // Returns a handler, which the callers below run at once. During an export, a new choice leaves
  // the progress text alone; otherwise it clears the last result and its button label.
  const choose = (change: () => void) => () => {
    change();
    if (!busy) {
      status = { text: '' };
      label = START;
    }
    paint();
  };
  // Only a final result has a tone. Progress comes without one, so it causes no toast after the
  // sheet is closed.
  const say = (text: string, tone?: 'good' | 'bad') => {
    status = { text, tone };
    paint();
    // A long export continues after the sheet has been closed, and reports its result as a toast.
    if (tone && sheet.signal.aborted) toast(text, 5000);
  };

  const chosen = (): ListedRecording[] | undefined => {
    if (range === 'single') return records.filter(({ id }) => id === single);
    // Counts back 168 hours from now, not whole calendar days.
    if (range === 'week') return records.filter((record) => Date.now() - timeOf(record) <= WEEK_MS);
    // Without a list, `exportData` covers everything: it reads the list anew for Markdown, and
    // fetches the account's export for JSON.
    return undefined;
  };
  const run = async () => {
    if (busy) return;
    const only = chosen();
    // For the whole range `only` is undefined, which passes this check; just an empty selection
    // stops here.
    if (only?.length === 0) return say(range === 'week' ? '近 7 天没有可导出的录音。' : '请选择一条录音。');
    busy = true;
    // Fixed before the wait, since the format can still be changed while the export runs.
    const missing = format === 'md' ? '纪要' : '录音全文';
    say('');
    try {
      const unread = await exportData({ format, records: only }, say);
      // Must be reset before `say`, which draws the button from `busy` and `label`.
      busy = false;
      label = '再次导出';
      say(unread ? `已导出，另有 ${unread} 条${missing}暂时无法读取。` : '导出完成，文件已开始下载。', unread ? 'bad' : 'good');
    } catch (error) {
      busy = false;
      label = '重试';
      say(reasonOf(error as Error), 'bad');
    }
  };

  const paint = () =>
    sheet.update(html`<div class="export">
      <h3>导出格式</h3>
      ${segments('导出格式', FORMATS, format, (value) => choose(() => (format = value))())}
      <p class="export-coming">${['PDF', 'Word', 'SRT'].map((name) => html`<span class="chip">${name} · 即将上线</span>`)}</p>
      <h3>导出范围</h3>
      ${segments('导出范围', RANGES, range, (value) => choose(() => (range = value))())}
      ${range === 'single'
        ? html`<h3>选择录音</h3>
          <select
            class="field"
            aria-label="选择录音"
            @change=${({ target }: Event) => choose(() => (single = (target as HTMLSelectElement).value))()}
          >
            ${records.map((record) => html`<option value=${record.id} ?selected=${record.id === single}>
              ${dotted(record.title || record.name || record.filename || '未命名录音', factsOf(record).when)}
            </option>`)}
            </select>`
        : nothing}
      <p class="export-note">Markdown 适合阅读和归档；JSON 适合迁移与二次处理。导出不会删除或修改现有数据。</p>
      <p class="export-status ${status.tone ?? ''}">${told(status.text)}</p>
      <div class="sheet-buttons">
        <button type="button" class="button primary" ?disabled=${busy} @click=${run}>${busy ? '正在导出…' : label}</button>
      </div>
    </div>`);
  paint();
}

/** Browsers' English messages about a lost connection are replaced. */
const reasonOf = (error: Error) =>
  error instanceof TypeError || (error as ServiceError).status === 0 ? '网络连接失败，请重试' : error.message || '导出失败，请重试。';

/**
 * A recording without a readable time counts as one from 1970, so it is left out of the last 7
 * days.
 */
const timeOf = ({ created_at, recorded_at, updated_at }: ListedRecording) =>
  parseTime(created_at ?? recorded_at ?? updated_at)?.getTime() ?? 0;
